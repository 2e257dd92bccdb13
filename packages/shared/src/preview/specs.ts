/*
 * Holds the table from which the catalog builds its capabilities, one row for each set of
 * extensions that are treated alike. The order of the rows is also the order of the finished
 * catalog. Some lists of endings are constants of their own because they are read twice:
 * extensions() splits them when the program runs, and EndingsIn splits the same text into a union
 * of types, so that code elsewhere can be held to exactly these endings.
 */
import type { PreviewSpec } from "./capability";

const LEGACY_OFFICE_REASON =
  "旧版二进制 Office 格式只能降级预览（抽取文本/基础排版）；需要保真请转存为 .docx/.xlsx/.pptx。";
const LONG_TAIL_ONLY_REASON = "该格式由长尾预览器承接，排版与交互可能不完整。";
const UNSUPPORTED_BINARY_REASON = "该格式没有可用的渲染器，浏览器内无法有意义地预览。";

/**
 * Must stay a literal without a type annotation. Declared as string, it would turn HostReadEnding
 * into plain string, and nothing would be checked any more.
 */
const OLDER_OFFICE = ".doc .xls .ppt";
const OTHER_OFFICE =
  ".docm .dot .dotm .dotx .xlsb .xlsm .xlt .xltm .xltx .potx .potm .pps .ppsx .ppsm .pptm .odt .ods .odp .fodt .fods .fodp .rtf .wps .et .dps .numbers .key";
/**
 * Shares its row with WITH_OWN_PAGE but not its type: these endings go into HostReadEnding, the
 * others into OwnPageEnding. The space in the template that joins both lists matters, since
 * without it ".webarchive.eot" would become one ending.
 */
const RARE =
  ".epub .ofd .xps .oxps .eml .msg .mbox .xmind .tif .tiff .heic .heif .jxl .cur .eps .ps .psb .parquet .avro .webarchive";
/** A font, and three-dimensional models. */
const WITH_OWN_PAGE = ".eot .stl .ply .3mf .usd .usda .usdc .usdz";

/**
 * Takes off the text before the first space and repeats with the rest: ".doc .xls .ppt" gives
 * ".doc", then ".xls", and the last piece, which has no space, is itself the result. A union of
 * lists is worked through list by list, as HostReadEnding needs.
 */
export type EndingsIn<List extends string> = List extends `${infer First} ${infer Others}`
  ? First | EndingsIn<Others>
  : List;
/** Files that a page of their own draws. */
export type OwnPageEnding = EndingsIn<typeof WITH_OWN_PAGE>;
/** Files that the host reads, so that a page can show what it has found. */
export type HostReadEnding = EndingsIn<typeof OLDER_OFFICE | typeof OTHER_OFFICE | typeof RARE>;

/** Of two rows that name the same extension, the first counts. */
export const SPECS: readonly PreviewSpec[] = [
  {
    exts: extensions(".md .markdown"),
    kind: "markdown",
    human: "markdown",
    fidelity: "full",
    agentInspect: "both",
  },
  {
    exts: extensions(".html .htm"),
    kind: "html",
    human: "html",
    fidelity: "full",
    agentInspect: "both",
  },
  {
    exts: extensions(".pdf"),
    kind: "pdf",
    human: "pdf",
    fidelity: "full",
    agentInspect: "both",
  },
  {
    exts: extensions(".docx"),
    kind: "document",
    human: "docx-ooxml",
    fidelity: "full",
    agentInspect: "both",
    agentOpen: true,
  },
  {
    exts: extensions(".xlsx"),
    kind: "spreadsheet",
    human: "xlsx-ooxml",
    fidelity: "full",
    agentInspect: "both",
    agentOpen: true,
  },
  {
    exts: extensions(".pptx"),
    kind: "presentation",
    human: "pptx-ooxml",
    fidelity: "full",
    agentInspect: null,
    agentOpen: true,
    hostReadyReceipt: true,
  },
  {
    exts: extensions(".png .jpg .jpeg .gif .webp .svg .bmp .ico .avif .apng .jfif .pjpe .pjpeg"),
    kind: "image",
    human: "image",
    fidelity: "full",
    agentInspect: "both",
    agentOpen: true,
  },
  {
    exts: extensions(".txt .text .log"),
    kind: "text",
    human: "text",
    fidelity: "full",
    agentInspect: "content",
    agentOpen: true,
    editable: true,
  },
  {
    exts: extensions(
      ".json .jsonc .json5 .xml .yaml .yml .toml .ini .cfg .conf .env .js .jsx .ts .tsx .mjs .cjs .py .rb .go .rs .java .kt .swift .c .h .cpp .hpp .cs .css .scss .less .sh .bash .zsh .fish .bat .sql .graphql .diff .patch",
    ),
    kind: "text",
    human: "text",
    fidelity: "full",
    agentInspect: "content",
    agentOpen: true,
  },
  {
    exts: extensions(".csv .tsv"),
    kind: "text",
    human: "text",
    fidelity: "full",
    agentInspect: "both",
    agentOpen: true,
  },
  {
    exts: extensions(OLDER_OFFICE),
    kind: "unknown",
    human: "long-tail",
    fidelity: "degraded",
    agentInspect: null,
    agentOpen: true,
    reason: LEGACY_OFFICE_REASON,
  },
  {
    exts: extensions(OTHER_OFFICE),
    kind: "unknown",
    human: "long-tail",
    fidelity: "degraded",
    agentInspect: null,
    agentOpen: true,
    reason: LEGACY_OFFICE_REASON,
  },
  {
    exts: extensions(`${RARE} ${WITH_OWN_PAGE}`),
    kind: "unknown",
    human: "long-tail",
    fidelity: "degraded",
    agentInspect: null,
    agentOpen: true,
    reason: LONG_TAIL_ONLY_REASON,
  },
  {
    exts: extensions(
      ".exe .dll .so .dylib .bin .com .pkg .dmg .iso .deb .rpm .apk .ipa .msi .zip .7z .rar .tar .gz .bz2 .xz .zst .tgz .tbz2 .txz .tlz .lz .lzma .lzo .ttf .otf .woff .woff2 .wasm .class .pyc .pyo .o .a .lib .obj .db .sqlite .sqlite3 .mdb .accdb .dat .data .raw .pak .mp3 .wav .aac .flac .ogg .mp4 .avi .mov .mkv .wmv .flv .webm .psd .ai .sketch .fig .blend .max .3ds .fbx .glb .gltf",
    ),
    kind: "unknown",
    human: "none",
    fidelity: "none",
    agentInspect: null,
    agentOpen: false,
    reason: UNSUPPORTED_BINARY_REASON,
  },
];

/**
 * A function declaration, so that SPECS can call it further up; a const arrow function would not
 * be initialised yet.
 */
function extensions(list: string): readonly string[] {
  // Exactly one space between endings. A second one yields an empty extension, which the catalog
  // would store under "", and every file without an extension would then get that row instead of
  // DEFAULT_CAPABILITY.
  return list.split(" ");
}
