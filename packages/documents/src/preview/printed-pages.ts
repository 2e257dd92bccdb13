/** XPS, what Windows prints into a file. */
import type { Archive } from "../office/archive";
import { escaped, pictureAddress } from "./markup";
import { all, first, numbers, pagesMarkup, partPath, read, type DrawnPage, type Part } from "./page-parts";

/**
 * The sequence names the documents and each document names its pages, so the archive is read level
 * by level and flatMap keeps the pages in reading order.
 */
export function printedPagesMarkup(archive: Archive): string {
  const start = archive.entryNames.find((name) => /\.fdseq$/i.test(name)) ?? "";
  // Sources are relative to the file that holds them: documents are resolved against the sequence
  // here, pages against their own document below.
  const documents = all(read(archive, start), "DocumentReference").map(({ attributes }) =>
    partPath(start, attributes.Source),
  );
  return pagesMarkup(
    documents.flatMap((document) =>
      all(read(archive, document), "PageContent").map(({ attributes }) =>
        drawPage(archive, partPath(document, attributes.Source)),
      ),
    ),
    96,
  );
}

function drawPage(archive: Archive, path: string): DrawnPage {
  const page = first(read(archive, path), "FixedPage");
  const { Width, Height } = page?.attributes ?? {};
  // A missing or unreadable measure becomes NaN and takes the fallback, as does zero, so the box
  // never has a side of zero.
  const box = `0 0 ${Number(Width) || 816} ${Number(Height) || 1056}`;
  // A page that cannot be found still returns its box with an empty drawing, so the pages after it
  // keep their place in the list.
  return { box, drawing: page ? drawParts(page, archive, path) : "" };
}

/**
 * Canvases call this again for what they hold. The order of the parts is kept because later ones
 * are painted over earlier ones. Property elements such as "Canvas.RenderTransform" end in the
 * last branch and draw nothing.
 */
const drawParts = (group: Part, archive: Archive, path: string): string =>
  group.parts
    .map((part) => {
      const drawn =
        part.name === "Canvas"
          ? drawParts(part, archive, path)
          : part.name === "Glyphs"
            ? drawGlyphs(part)
            : part.name === "Path"
              ? drawPath(part, archive, path)
              : "";
      if (!drawn) return "";
      const { RenderTransform, Opacity } = part.attributes;
      // The matrix may be an attribute or a child element named after its owner; the attribute
      // wins.
      const matrix = RenderTransform ?? matrixIn(part, `${part.name}.RenderTransform`);
      // A value that begins with a brace refers to a resource instead of giving numbers, so the
      // part is then drawn without a transform.
      const transform = matrix && !matrix.startsWith("{") ? ` transform="matrix(${numbers(matrix).join(" ")})"` : "";
      return `<g${transform}${Opacity ? ` opacity="${Number(Opacity)}"` : ""}>${drawn}</g>`;
    })
    .join("");

const matrixIn = (part: Part, property: string) =>
  first(
    part.parts.find(({ name }) => name === property),
    "MatrixTransform",
  )?.attributes.Matrix;

/** "#80FF0000" is half of red. Gradients have the colour in which they begin. */
function colour(part: Part, property: "Fill" | "Stroke"): string {
  // A brush can be written as a child, such as "Path.Fill", instead of an attribute.
  const inside = part.parts.find(({ name }) => name === `${part.name}.${property}`);
  const value =
    part.attributes[property] ??
    first(inside, "SolidColorBrush")?.attributes.Color ??
    first(inside, "GradientStop")?.attributes.Color;
  // XPS puts the opacity first and CSS puts it last: "#80FF0000" becomes "#FF000080". Any other
  // notation fails the pattern and gives "none".
  const [, opacity = "", rgb] = /^#([\da-f]{2})?([\da-f]{6})$/i.exec(value ?? "") ?? [];
  return rgb ? `#${rgb}${opacity}` : "none";
}

function drawGlyphs(part: Part): string {
  const { OriginX, OriginY, UnicodeString = "", Indices = "", StyleSimulations = "" } = part.attributes;
  // A leading "{}" only tells the XAML reader that what follows is plain text, so it is not shown.
  const text = UnicodeString.replace(/^\{\}/, "");
  const size = Number(part.attributes.FontRenderingEmSize) || 12;
  const signs = Array.from(text);
  // Each glyph may say how far the next one lies, in hundredths of the size.
  const steps = Indices.split(";").map((glyph) => glyph.split(",")[1]);
  let place = Number(OriginX) || 0;
  const places = [place];
  // The last sign needs no step. With origin 10, size 20, text "ABC" and indices "36,50;37,60" the
  // places are 10, 20 and 32. At the first glyph without a step the list ends, and the viewer sets
  // the remaining signs by its own font.
  for (const step of steps.slice(0, signs.length - 1)) {
    if (!step) break;
    // Only the written number is rounded; the running place keeps its fractions, so errors do not
    // add up along a line.
    places.push(Number((place += (Number(step) * size) / 100).toFixed(2)));
  }
  const look =
    (StyleSimulations.includes("Bold") ? ` font-weight="bold"` : "") +
    (StyleSimulations.includes("Italic") ? ` font-style="italic"` : "");
  return `<text x="${places.join(" ")}" y="${Number(OriginY) || 0}" font-size="${size}" font-family="sans-serif"${look} fill="${colour(part, "Fill")}" xml:space="preserve">${escaped(text)}</text>`;
}

function drawPath(part: Part, archive: Archive, path: string): string {
  const brush = first(part, "ImageBrush")?.attributes;
  if (brush) {
    const source = /([^\s{}]+\.\w+)\}?$/.exec(brush.ImageSource ?? "")?.[1];
    const bytes = archive.readBytes(partPath(path, source));
    const address = bytes && pictureAddress(bytes);
    const [x = 0, y = 0, width = 0, height = 0] = numbers(brush.Viewport);
    const matrix = brush.Transform ? ` transform="matrix(${numbers(brush.Transform).join(" ")})"` : "";
    return address
      ? `<image href="${address}" x="${x}" y="${y}" width="${width}" height="${height}" preserveAspectRatio="none"${matrix}/>`
      : "";
  }
  // As in SVG, but for how overlaps are filled.
  const [, rule, line = ""] = /^\s*(?:F\s*([01]))?(.*)$/s.exec(part.attributes.Data ?? "") ?? [];
  // "F1 M 0,0" leaves rule "1" and the line after it; without an F, or with F0, overlaps are
  // filled evenodd. A path without a Data attribute ends here.
  if (!line.trim()) return "";
  const width = Number(part.attributes.StrokeThickness ?? 1);
  return `<path d="${escaped(line.trim())}" fill="${colour(part, "Fill")}" fill-rule="${rule === "1" ? "nonzero" : "evenodd"}" stroke="${colour(part, "Stroke")}" stroke-width="${width}"/>`;
}
