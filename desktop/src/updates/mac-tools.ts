/** The system's tools. With absolute paths, no environment variable can replace them. */
export const MAC_TOOLS = {
  codesign: '/usr/bin/codesign',
  ditto: '/usr/bin/ditto',
  plutil: '/usr/bin/plutil',
  open: '/usr/bin/open',
  shell: '/bin/sh',
  remove: '/bin/rm',
} as const;
