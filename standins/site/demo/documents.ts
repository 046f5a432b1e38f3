/**
 * Makes the demo's files in memory: tables as CSV, pages as small PDFs and voice messages as WAV.
 * document finds a file by its exact name and sends page texts through pdf, while recording
 * computes its sound from nothing but the length.
 */
const TABLES: Readonly<Record<string, string>> = {
  'Slates estimate.csv':
    'Slate,Per m2,Area,Sum,Lasts\nWelsh,118.00,640,75520.00,150 years\nSpanish,64.00,640,40960.00,60 years\nReclaimed,92.00,640,58880.00,80 years\n',
  'West gable readings.csv':
    'Date,Lower,Middle,Upper\n2026-03-02,0.0,0.0,0.0\n2026-05-04,0.3,0.4,0.6\n2026-07-06,0.5,0.9,1.1\n2026-09-07,0.6,1.2,1.6\n2026-11-02,0.7,1.4,2.0\n',
};

/**
 * The first line of a page is its heading. Keep the lines in ASCII, because pdf counts characters
 * where the format wants byte offsets.
 */
const PAGES: Readonly<Record<string, readonly string[]>> = {
  'Quarter in one page.pdf': [
    'The quarter in one page',
    'Income is 4 percent above plan.',
    'Costs are 2 percent below plan.',
    'Mill House: on budget.',
    'Lost receipts: none.',
  ],
  'Handrail section.pdf': [
    'Handrail, section A to A',
    'Oak, 62 by 48 mm, oiled.',
    'Steel core, 40 by 8 mm.',
    'Brackets every 900 mm.',
    'Height above the step: 950 mm.',
  ],
};

/** One page of plain text as a PDF. */
function pdf(lines: readonly string[]): string {
  // Brackets and backslashes are escaped, since they would end or alter a PDF string. Each Td
  // moves down from the line before: the heading starts at 760, the next line at 720, the one
  // after at 696.
  const page = lines
    .map((line, at) => `/F1 ${at === 0 ? 22 : 13} Tf (${line.replace(/[()\\]/g, '\\$&')}) Tj 0 -${at === 0 ? 40 : 24} Td`)
    .join('\n');
  const stream = `BT 72 760 Td\n${page}\nET`;
  // The order matters: an object's number is its index plus one, and references such as `4 0 R`
  // rely on it.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ];
  let text = '%PDF-1.4\n';
  // Each offset is noted before its object is appended. An entry of the xref table must be exactly
  // 20 bytes long, which is why there is a space before the line break.
  const places = objects.map((object, at) => {
    const place = text.length;
    text += `${at + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  // `text` still ends where the xref table begins, so its length is the offset that startxref
  // needs.
  return `${text}xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${text.length}\n%%EOF\n`;
}

export function document(name: string): { type: string; bytes: Uint8Array } {
  const [table, page] = [TABLES[name], PAGES[name]];
  if (table) return { type: 'text/csv', bytes: new TextEncoder().encode(table) };
  if (page) return { type: 'application/pdf', bytes: new TextEncoder().encode(pdf(page)) };
  throw new Error(`No document is called ${name}.`);
}

/** A voice recording: an old machine that hums and clatters, 8000 samples a second. */
export function recording(seconds: number): Uint8Array {
  const count = seconds * 8000;
  // The header takes 44 bytes and each sample one byte, so 9 seconds give 72,044 bytes.
  const bytes = new Uint8Array(44 + count);
  const head = new DataView(bytes.buffer);
  // The four spaces hold the place of the size, which the next line writes. Numbers in a WAV
  // header are little-endian, hence `true`.
  bytes.set(new TextEncoder().encode('RIFF    WAVEfmt '));
  head.setUint32(4, 36 + count, true);
  head.setUint32(16, 16, true);
  head.setUint16(20, 1, true);
  head.setUint16(22, 1, true);
  head.setUint32(24, 8000, true);
  head.setUint32(28, 8000, true);
  head.setUint16(32, 1, true);
  head.setUint16(34, 8, true);
  bytes.set(new TextEncoder().encode('data'), 36);
  head.setUint32(40, count, true);
  for (let at = 0; at < count; at++) {
    const time = at / 8000;
    // Runs from 0 to 1 between knocks, 1.6 times a second, so a knock comes every 0.625 seconds
    // and fades quickly.
    const beat = (time * 1.6) % 1;
    const hum = Math.sin(time * 2 * Math.PI * 98) * 0.3 + Math.sin(time * 2 * Math.PI * 147.5) * 0.18;
    const knock = Math.exp(-beat * 18) * Math.sin(beat * 900) * 0.5;
    // Fades in over the first half second and out over the last, so that the sound doesn't start
    // or stop with a click.
    const swell = Math.min(1, time * 2, (seconds - time) * 2);
    // Samples of 8 bits are unsigned, with silence at 128. The waves add up to at most 0.98, which
    // times 110 rounds to 108, so values stay within 20 and 236 and can't wrap around.
    bytes[44 + at] = 128 + Math.round((hum + knock) * swell * 110);
  }
  return bytes;
}
