import { File, FileArchive, FileCode, FileImage, FileSpreadsheet, FileText, Folder } from "lucide-react";

const kinds = [
  { Icon: FileImage, names: /\.(png|jpe?g|gif|webp|svg|bmp|ico|avif|heic)$/i },
  { Icon: FileSpreadsheet, names: /\.(xlsx?|csv|tsv|ods)$/i },
  { Icon: FileText, names: /\.(md|txt|pdf|docx?|pptx?|rtf|log)$/i },
  { Icon: FileArchive, names: /\.(zip|tar|gz|tgz|xz|7z|rar)$/i },
  {
    Icon: FileCode,
    names: /\.([cm]?[jt]sx?|json|html?|css|vue|py|go|rs|java|kt|swift|[ch](pp)?|cs|rb|php|sh|sql|ya?ml|toml|xml)$/i,
  },
];

export function FileTypeIcon({ name, isDirectory = false }: { name: string; isDirectory?: boolean }) {
  const Icon = isDirectory ? Folder : (kinds.find(({ names }) => names.test(name))?.Icon ?? File);
  return <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />;
}
