/*
 * Picks an icon for a file name by its ending and draws it hidden from screen readers.
 * `FileTypeIcon` takes the first pattern in `kinds` that matches, or a plain file when none does.
 * A directory gets the folder without a look at the patterns.
 */
import {
  File,
  FileArchive,
  FileBox,
  FileCode,
  FileImage,
  FileMusic,
  FilePlay,
  FileType,
  FileSpreadsheet,
  FileText,
  Folder,
} from "lucide-react";
import { isAsFolder } from "../lib/paths";

/**
 * The patterns have no `g` flag, so `test` keeps no position between calls and they can be shared.
 * Only the last ending counts: "a.tar.gz" matches through ".gz".
 */
const kinds = [
  { Icon: FileImage, names: /\.(png|jpe?g|gif|webp|svg|bmp|ico|avif|heic|heif|tiff?|jxl|ps[bd]|ai|eps)$/i },
  { Icon: FilePlay, names: /\.(mp4|m4v|mov|webm|ogv|mkv|avi|wmv|flv)$/i },
  { Icon: FileMusic, names: /\.(mp3|m4a|wav|aac|flac|ogg|opus)$/i },
  { Icon: FileType, names: /\.([ot]tf|ttc|woff2?|eot)$/i },
  { Icon: FileBox, names: /\.(glb|gltf|stl|ply|3mf|usd[acz]?|obj|fbx|blend)$/i },
  { Icon: FileSpreadsheet, names: /\.(xlsx?|csv|tsv|ods)$/i },
  { Icon: FileText, names: /\.(md|txt|pdf|docx?|pptx?|rtf|log)$/i },
  { Icon: FileArchive, names: /\.(zip|tar|gz|tgz|xz|7z|rar)$/i },
  {
    Icon: FileCode,
    names: /\.([cm]?[jt]sx?|json|html?|css|vue|py|go|rs|java|kt|swift|[ch](pp)?|cs|rb|php|sh|sql|ya?ml|toml|xml)$/i,
  },
];

interface FileTypeIconProps {
  name: string;
  isDirectory?: boolean;
  colour?: string;
}

export function FileTypeIcon({
  name,
  isDirectory = isAsFolder(name),
  colour = "text-muted-foreground",
}: FileTypeIconProps) {
  const Icon = isDirectory ? Folder : (kinds.find(({ names }) => names.test(name))?.Icon ?? File);
  return <Icon aria-hidden className={`size-4 shrink-0 ${colour}`} />;
}
