/** The smallest PDF with a line of text on each page. */
export function makePdf(...pages: string[]): Blob {
  // The position gives the object number: 1 to 3 are catalog, page list and font, then each page
  // takes two. Two pages are objects 4 and 6, with their contents in 5 and 7.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${4 + 2 * i} 0 R`).join(" ")}] >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    ...pages.flatMap((text, index) => {
      // Backslashes and parentheses would end or alter the PDF string, so "a(b" becomes "a\(b".
      const drawing = text && `BT /F1 12 Tf 20 100 Td (${text.replace(/[\\()]/g, "\\$&")}) Tj ET`;
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 200] /Resources << /Font << /F1 3 0 R >> >> /Contents ${5 + 2 * index} 0 R >>`,
        `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
      ];
    }),
  ];
  let file = "%PDF-1.4\n";
  const places = objects.map((object, index) => {
    // Offsets count characters, which equal bytes only while the text is ASCII.
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    // Each entry must be exactly 20 bytes long. The first object starts at 9, right after the
    // header line.
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  const start = file.length;
  // One more than the objects, for the free entry 0.
  const size = objects.length + 1;
  file += `xref\n0 ${size}\n0000000000 65535 f \n${places.join("")}`;
  file += `trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`;
  return new Blob([file], { type: "application/pdf" });
}
