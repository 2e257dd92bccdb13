/** What people have put on a page, as entries of the annotation's own list. */
interface AnnotatedPage {
  line: string;
  notes: readonly string[];
}

const hexOf = (text: string) => Buffer.from(text, "utf16le").swap16().toString("hex");

/** A text as an annotation holds it. */
export const pdfText = (text: string): string => `<feff${hexOf(text)}>`;

/** A PDF with one line on each page, in a Chinese font that it names without describing it or bringing it along. */
export function pdfWith(...pages: (string | AnnotatedPage)[]): Buffer {
  const font = "/Type /Font /BaseFont /STSong-Light";
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, index) => `${5 + index * 2} 0 R`).join(" ")}] >>`,
    `<< ${font} /Subtype /Type0 /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>`,
    `<< ${font} /Subtype /CIDFontType0 /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> >>`,
    ...pages.flatMap((page, index) => {
      const { line, notes } = typeof page === "string" ? { line: page, notes: [] } : page;
      const drawing = `BT /F 12 Tf 50 750 Td <${hexOf(line)}> Tj ET`;
      const annotations = notes.length > 0 ? `/Annots [${notes.map((note) => `<< ${note} >>`).join("\n")}]` : "";
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Resources << /Font << /F 3 0 R >> >>
          /Contents ${6 + index * 2} 0 R ${annotations} >>`,
        `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
      ];
    }),
  ];
  let file = "%PDF-1.4\n";
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    table += `${String(file.length).padStart(10, "0")} 00000 n \n`;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(file + table + trailer);
}
