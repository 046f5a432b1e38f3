/** The system's tools, by paths that no environment can change. */
export const MAC_TOOLS = {
  codesign: '/usr/bin/codesign',
  ditto: '/usr/bin/ditto',
  plutil: '/usr/bin/plutil',
  open: '/usr/bin/open',
  shell: '/bin/sh',
  remove: '/bin/rm',
} as const;
