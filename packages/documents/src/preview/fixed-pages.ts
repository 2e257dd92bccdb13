/** OFD, the page format of Chinese invoices and official papers: every sign has its place, and stamps lie over them. */
import { openArchive, type Archive } from "../office/archive";
import { escaped, findPicture, pictureAddress } from "./markup";
import { all, first, numbers, pagesMarkup, partPath, read, type Part } from "./page-parts";

/**
 * What pages refer to by ID, gathered once per document: names of fonts, data addresses of
 * pictures, and the drawing parameters that lend objects their colours and line widths.
 */
interface Resources {
  fonts: Map<string | undefined, string>;
  pictures: Map<string | undefined, string>;
  looks: Map<string | undefined, Part>;
}

const a4 = "0 0 210 297";

export const fixedPagesMarkup = (archive: Archive): string => pagesMarkup(drawPages(archive), 25.4);

/**
 * Also draws stamps that are small documents themselves: stampOf calls it again with the archive
 * it found inside a signature. Paths in OFD.xml count from that file, those in the document from
 * its root.
 */
function drawPages(archive: Archive): { box: string; drawing: string }[] {
  const start = read(archive, "OFD.xml");
  const root = partPath("OFD.xml", first(start, "DocRoot")?.text);
  const document = read(archive, root);
  const resources = readResources(archive, root, document);
  const templates = new Map(
    all(document, "TemplatePage").map(({ attributes }) => [attributes.ID, partPath(root, attributes.BaseLoc)]),
  );
  const box = first(first(document, "PageArea"), "PhysicalBox")?.text ?? a4;
  // Drawn once for the whole document and looked up by page ID below.
  const stamps = drawStamps(archive, partPath("OFD.xml", first(start, "Signatures")?.text));

  return all(first(document, "Pages"), "Page").map(({ attributes: { ID, BaseLoc } }) => {
    const page = read(archive, partPath(root, BaseLoc));
    const layers = all(page, "Template").map((template) => ({
      isAbove: template.attributes.ZOrder === "Foreground",
      drawing: drawLayers(read(archive, templates.get(template.attributes.TemplateID) ?? ""), resources),
    }));
    // SVG paints later things over earlier ones, so order is all that layers them: templates that
    // aren't in the foreground, the page's own content, foreground templates, and the stamps on
    // top.
    const [below, above] = [false, true].map((place) =>
      layers.flatMap(({ isAbove, drawing }) => (isAbove === place ? [drawing] : [])).join(""),
    );
    // A page without a size of its own takes that of the document, and failing this A4.
    return {
      box: numbers(first(first(page, "Area"), "PhysicalBox")?.text ?? box).join(" "),
      drawing: below + drawLayers(page, resources) + above + (stamps.get(ID) ?? ""),
    };
  });
}

/**
 * DocumentRes is read after PublicRes, so where both use an ID, the document's own entry replaces
 * the public one.
 */
function readResources(archive: Archive, root: string, document: Part): Resources {
  const resources: Resources = { fonts: new Map(), pictures: new Map(), looks: new Map() };
  for (const name of ["PublicRes", "DocumentRes"]) {
    for (const { text } of all(document, name)) {
      const path = partPath(root, text);
      const content = read(archive, path);
      // partPath is otherwise given the path of a file to count from. The made-up last part "x"
      // lets the base folder pass for one.
      const folder = `${partPath(path, first(content, "Res")?.attributes.BaseLoc)}/x`;
      for (const { attributes } of all(content, "Font")) {
        resources.fonts.set(attributes.ID, attributes.FamilyName ?? attributes.FontName ?? "");
      }
      for (const look of all(content, "DrawParam")) resources.looks.set(look.attributes.ID, look);
      for (const media of all(content, "MultiMedia")) {
        const bytes = archive.readBytes(partPath(folder, first(media, "MediaFile")?.text));
        const address = bytes && pictureAddress(bytes);
        // Pictures of a type no browser draws are left out, and drawImage then draws nothing for
        // their ID.
        if (address) resources.pictures.set(media.attributes.ID, address);
      }
    }
  }
  return resources;
}

function drawLayers(page: Part, resources: Resources): string {
  const layers = all(page, "Layer");
  return layers.map((layer) => drawParts(layer, resources, resources.looks.get(layer.attributes.DrawParam))).join("");
}

/**
 * Walks down through nested blocks and hands the look along, so an object without a DrawParam
 * takes that of the nearest block around it, or else of its layer.
 */
function drawParts(group: Part, resources: Resources, look: Part | undefined): string {
  return group.parts
    .map((part) => {
      // A look found here replaces the inherited one as a whole; the two are not merged.
      const own = resources.looks.get(part.attributes.DrawParam) ?? look;
      if (part.name === "PageBlock") return drawParts(part, resources, own);
      const drawn =
        part.name === "TextObject"
          ? drawText(part, resources, own)
          : part.name === "PathObject"
            ? drawPath(part, own)
            : part.name === "ImageObject"
              ? drawImage(part, resources)
              : "";
      // What gave no drawing stays an empty string and gets no group around it.
      return drawn && `<g transform="${transformOf(part)}">${drawn}</g>`;
    })
    .join("");
}

/**
 * SVG applies the last transform first: CTM works in the object's own measure, then the Boundary's
 * corner moves the result into place. With Boundary "20 30 50 10" and CTM "2 0 0 2 0 0" the point
 * 1,1 goes to 2,2 and then to 22,32.
 */
function transformOf({ attributes: { Boundary, CTM } }: Part): string {
  const [x = 0, y = 0] = numbers(Boundary);
  return `translate(${x} ${y})${CTM ? ` matrix(${numbers(CTM).join(" ")})` : ""}`;
}

/**
 * The object's own colour comes first, then that of its look, then black. A single value is a
 * grey: "128" gives rgb(128,128,128).
 */
function colour(part: Part, look: Part | undefined, name: "FillColor" | "StrokeColor"): string {
  const found = part.parts.find((inner) => inner.name === name) ?? look?.parts.find((inner) => inner.name === name);
  const [red, green = red, blue = red] = numbers(found?.attributes.Value ?? "0 0 0");
  return `rgb(${[red, green, blue].map((value) => Number(value) || 0).join(",")})`;
}

function drawText(part: Part, { fonts }: Resources, look: Part | undefined): string {
  const { Font, Size, Weight } = part.attributes;
  const font = fonts.get(Font) ?? "";
  // The named font may not be installed where the page is shown, so its name also chooses a
  // general family to fall back on.
  const family = /hei|黑|arial|sans/i.test(font) ? "sans-serif" : /courier|mono/i.test(font) ? "monospace" : "serif";
  const style = `font-family="${escaped(font.replaceAll('"', ""))}, ${family}" font-size="${Number(Size) || 4}"`;
  const weight = Number(Weight) > 500 || /bold|粗/i.test(font) ? ` font-weight="bold"` : "";
  const lines = all(part, "TextCode").map(({ text, attributes: { X, Y, DeltaX, DeltaY } }) => {
    // Spread into code points, for a rare character made of two UTF-16 units is still one sign
    // with one place.
    const count = [...text].length;
    const [x, y] = [places(X, DeltaX, count), places(Y, DeltaY, count)];
    return `<text x="${x}" y="${y}" ${style}${weight} fill="${colour(part, look, "FillColor")}" xml:space="preserve">${escaped(text)}</text>`;
  });
  return lines.join("");
}

/** Each sign's distance from the one before; "g 3 2.5" says 2.5 three times. */
function places(start: string | undefined, steps: string | undefined, count: number): string {
  const distances: number[] = [];
  const words = (steps ?? "").trim().split(/\s+/);
  for (let index = 0; index < words.length; index++) {
    if (words[index] !== "g") distances.push(Number(words[index]) || 0);
    else {
      // No more repeats than the text has signs, so a huge number in the file can't blow up the
      // list.
      const times = Math.min(Number(words[index + 1]) || 0, count);
      distances.push(...Array<number>(times).fill(Number(words[index + 2]) || 0));
      // Passes over the number of times and the distance, which the loop would otherwise read as
      // two more distances.
      index += 2;
    }
  }
  let place = Number(start) || 0;
  // Without distances one place is enough: SVG sets the following signs by the font's own widths.
  if (!steps) return String(place);
  // Each place is the sum of the distances before it. Start 10 with "g 2 5 3" and four signs gives
  // 10 15 20 23; rounding to three digits removes the noise of adding fractions.
  const all = [place, ...distances.slice(0, count - 1).map((distance) => (place += distance))];
  return all.map((one) => Number(one.toFixed(3))).join(" ");
}

/** The letters of its lines, where SVG's differ. */
const commands: Record<string, string> = { S: "M", B: "C", C: "Z" };

function drawPath(part: Part, look: Part | undefined): string {
  const { Stroke = "true", Fill = "false", LineWidth } = part.attributes;
  // One pass over the letters, so a B that became C is not turned on into Z. "S 0 0 L 9 0 C"
  // becomes "M 0 0 L 9 0 Z".
  const line = (first(part, "AbbreviatedData")?.text ?? "").replace(/[A-Z]/g, (letter) => commands[letter] ?? letter);
  const width = Number(LineWidth ?? look?.attributes.LineWidth) || 0.353;
  const fill = Fill === "true" ? colour(part, look, "FillColor") : "none";
  const stroke = Stroke === "true" ? colour(part, look, "StrokeColor") : "none";
  return `<path d="${escaped(line.trim())}" fill="${fill}" stroke="${stroke}" stroke-width="${width}"/>`;
}

function drawImage({ attributes }: Part, { pictures }: Resources): string {
  const address = pictures.get(attributes.ResourceID);
  // With a CTM the picture is a square of 1 by 1 that the matrix stretches to its size; without
  // one the Boundary tells the size.
  const [, , width = 1, height = 1] = attributes.CTM ? [] : numbers(attributes.Boundary);
  return address ? `<image href="${address}" width="${width}" height="${height}" preserveAspectRatio="none"/>` : "";
}

/** A stamp is part of a signature: a picture in it, or a small document of the same format. By the page it lies on. */
function drawStamps(archive: Archive, list: string): Map<string | undefined, string> {
  const stamps = new Map<string | undefined, string>();
  for (const { attributes } of all(read(archive, list), "Signature")) {
    const path = partPath(list, attributes.BaseLoc);
    const signature = read(archive, path);
    const value = archive.readBytes(partPath(path, first(signature, "SignedValue")?.text));
    // One drawing per signature, repeated at each place its annotations name. A signature that
    // yields none is passed over.
    const drawing = value && stampOf(Buffer.from(value));
    for (const { attributes: annotation } of all(signature, "StampAnnot")) {
      const [x, y, width, height] = numbers(annotation.Boundary);
      const place = `<svg x="${x}" y="${y}" width="${width}" height="${height}" `;
      const before = stamps.get(annotation.PageRef) ?? "";
      // The nested svg scales the stamp from its own box into the Boundary on the page. Further
      // stamps on the same page are added behind the earlier ones and so lie over them.
      if (drawing) stamps.set(annotation.PageRef, `${before}${place}viewBox="${drawing.box}">${drawing.drawing}</svg>`);
    }
  }
  return stamps;
}

function stampOf(signed: Buffer): { box: string; drawing: string } | undefined {
  // The signed value wraps the stamp in other data, so the beginning of a ZIP archive is searched
  // for anywhere in it; only if there is none is a bare picture looked for.
  const packed = signed.indexOf("PK\x03\x04", 0, "latin1");
  if (packed >= 0) {
    try {
      return drawPages(openArchive(signed.subarray(packed)))[0];
    } catch {
      // A stamp that can't be read is left out, and the page is still shown without it.
      return undefined;
    }
  }
  const address = findPicture(signed);
  return address ? { box: "0 0 1 1", drawing: `<image href="${address}" width="1" height="1"/>` } : undefined;
}
