/*
 * Sorts files into kinds by the ending of their names, through a map built once from the table
 * below.
 */
import { extname } from "node:path";

const extensionsByKind = {
  pdf: "pdf",
  "legacy-word": "doc dot wps wpt",
  office: "docx xlsx pptx odt odp ods docm dotx dotm xlsm xltx xltm pptm potx potm ppsx ppsm",
  "legacy-sheets": "xls xlt xlsb et ett",
  "legacy-slides": "ppt pps pot dps dpt",
  rtf: "rtf",
  text: "txt md csv json xml html js ts py yaml yml toml log ini cfg conf sh bat css scss less sql graphql env gitignore dockerfile",
};

export type DocumentKind = keyof typeof extensionsByKind;

/**
 * Were an extension listed under two kinds, the later one would win, as a Map keeps the last
 * value.
 */
const kinds = new Map<string, DocumentKind>(
  Object.entries(extensionsByKind).flatMap(([kind, extensions]) =>
    extensions.split(" ").map((extension) => [`.${extension}`, kind as DocumentKind] as const),
  ),
);

/** With their dots. */
export const documentExtensions: readonly string[] = [...kinds.keys()];

/**
 * Endings are compared in lower case: `a.PPTX` counts as office.
 */
export const documentKindOf = (path: string): DocumentKind | undefined => kinds.get(extname(path).toLowerCase());
