import type { PreviewViewer } from "./capability";
import { getPreviewCapability } from "./catalog";

/** What windows draw by themselves. The catalog has nothing for these, since agents can neither open nor inspect them. */
const DRAWN_BY_WINDOWS: readonly (readonly [PreviewViewer, names: RegExp])[] = [
  ["media", /\.(mp4|m4v|mov|webm|ogv|mp3|m4a|wav|aac|flac|ogg|opus)$/i],
  // They hold a PDF of themselves.
  ["pdf", /\.ai$/i],
  ["long-tail", /\.(psd|ttf|ttc|otf|woff2?|glb|gltf)$/i],
];

/** What shows the file to a person. */
export const viewerOf = (filePath: string): PreviewViewer =>
  DRAWN_BY_WINDOWS.find(([, names]) => names.test(filePath))?.[0] ?? getPreviewCapability(filePath).human;
