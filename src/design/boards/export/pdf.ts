/** A PDF of one page that is filled by a picture, one point for each pixel. */
export function buildSinglePagePdf(jpeg: Uint8Array, width: number, height: number): Uint8Array<ArrayBuffer> {
  // A picture in a PDF fills a square of 1 by 1; the matrix stretches it to the page, for example
  // "1080 0 0 1350 0 0 cm".
  const drawing = `q ${width} 0 0 ${height} 0 0 cm /Im0 Do Q`;
  const picture = `<< /Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpeg.length} >>`;
  // The order matters: an object's number is its index plus 1, and references such as "4 0 R" for
  // the picture rely on it.
  const objects: (string | Uint8Array)[][] = [
    ["<< /Type /Catalog /Pages 2 0 R >>"],
    ["<< /Type /Pages /Kids [3 0 R] /Count 1 >>"],
    [
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${width} ${height}] /Resources << /XObject << /Im0 4 0 R >> >> /Contents 5 0 R >>`,
    ],
    [`${picture}\nstream\n`, jpeg, "\nendstream"],
    [`<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`],
  ];

  const encoder = new TextEncoder();
  const pieces: Uint8Array[] = [];
  // Counts bytes, not characters, because the table needs places in bytes.
  let length = 0;
  const write = (...parts: (string | Uint8Array)[]) => {
    for (const part of parts) {
      const bytes = typeof part === "string" ? encoder.encode(part) : part;
      pieces.push(bytes);
      length += bytes.length;
    }
  };
  write("%PDF-1.4\n");
  const offsets = objects.map((body, index) => {
    // Taken before the write, so it points to the object's first byte.
    const offset = length;
    write(`${index + 1} 0 obj\n`, ...body, "\nendobj\n");
    return offset;
  });
  const table = length;
  // Ten digits, and a space before the line feed, give each entry the 20 bytes that the format
  // demands.
  const entries = offsets.map((offset) => `${String(offset).padStart(10, "0")} 00000 n \n`);
  write(`xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`, ...entries);
  write(`trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${table}\n%%EOF\n`);

  const file = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    file.set(piece, at);
    at += piece.length;
  }
  return file;
}
