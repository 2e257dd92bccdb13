/*
 * Builds a PowerPoint file in memory by zipping hand-written XML parts. A reader starts at the
 * content types and the root relationships, goes from there to the presentation, and reaches each
 * slide through a relationship id. The parts therefore have to agree on names and ids, which come
 * from the slide's position in the arguments.
 */
import { strToU8, zipSync } from "fflate";

/**
 * Serves both as the namespace of `r:id` and as the stem of the relationship types.
 */
const office = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const namespaces = [
  `xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"`,
  `xmlns:r="${office}"`,
  `xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"`,
].join(" ");

/** A deck of slides that are filled with one colour ("ff0000") and have one line of text each. */
export function pptxWith(...slides: { colour: string; text: string }[]): Buffer {
  // Counted from 1, for file names and relationship ids alike. The first slide gets the id 256,
  // the lowest that the format allows.
  const numbers = slides.map((_, index) => index + 1);
  const parts = {
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Default Extension="xml" ContentType="application/xml"/>
      <Override PartName="/ppt/presentation.xml" ContentType="${typeOf("presentation.main")}"/>
      ${numbers.map((number) => `<Override PartName="/ppt/slides/slide${number}.xml" ContentType="${typeOf("slide")}"/>`).join("")}
    </Types>`,
    "_rels/.rels": relations([["officeDocument", "ppt/presentation.xml"]]),
    "ppt/presentation.xml": `<p:presentation ${namespaces}>
      <p:sldIdLst>${numbers.map((number) => `<p:sldId id="${255 + number}" r:id="r${number}"/>`).join("")}</p:sldIdLst>
      <p:sldSz cx="12192000" cy="6858000"/></p:presentation>`,
    "ppt/_rels/presentation.xml.rels": relations(numbers.map((number) => ["slide", `slides/slide${number}.xml`])),
    ...Object.fromEntries(slides.map((slide, index) => [`ppt/slides/slide${index + 1}.xml`, slideXml(slide)])),
  };
  // The names of the parts become paths in the archive, and fflate wants their contents as bytes.
  return Buffer.from(zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]))));
}

const typeOf = (part: string) => `application/vnd.openxmlformats-officedocument.presentationml.${part}+xml`;

/**
 * Ids follow the order of the targets: the second slide is r2 here and must be r2 in the
 * presentation's list too.
 */
const relations = (targets: string[][]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${targets
    .map(([type, target], index) => `<Relationship Id="r${index + 1}" Type="${office}/${type}" Target="${target}"/>`)
    .join("")}</Relationships>`;

/**
 * The colour is six hex digits without "#". Lengths are in EMU, 914400 to the inch, and the font
 * size is in hundredths of a point, so 4400 is 44 pt.
 */
const slideXml = ({ colour, text }: { colour: string; text: string }) => `<p:sld ${namespaces}><p:cSld>
  <p:bg><p:bgPr><a:solidFill><a:srgbClr val="${colour}"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>
  <p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>
  <p:sp><p:nvSpPr><p:cNvPr id="2" name="标题"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr>
    <p:spPr><a:xfrm><a:off x="914400" y="914400"/><a:ext cx="10000000" cy="1500000"/></a:xfrm>
      <a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>
    <p:txBody><a:bodyPr/><a:p><a:r><a:rPr lang="zh-CN" sz="4400"/><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>
  </p:spTree></p:cSld></p:sld>`;
