import { FilePlus2, FolderPlus, Paperclip } from "lucide-react";
import { useRef } from "react";
import { IconButton } from "../ui/icon-button";
import { Menu, MenuItem } from "../ui/menu";

interface AttachButtonProps {
  onFiles(files: File[]): void;
  /** With it the button offers folders too. */
  onAskForFolder?(): void;
}

/** Files come from the browser's own picker, which every machine has. */
export function AttachButton({ onFiles, onAskForFolder }: AttachButtonProps) {
  const picker = useRef<HTMLInputElement>(null);
  const askForFiles = () => picker.current?.click();
  return (
    <>
      {onAskForFolder ? (
        <Menu trigger={<IconButton label="添加文件或文件夹" icon={<Paperclip />} />}>
          <MenuItem icon={<FilePlus2 />} onSelect={askForFiles}>
            添加文件
          </MenuItem>
          <MenuItem icon={<FolderPlus />} onSelect={onAskForFolder}>
            附加文件夹
          </MenuItem>
        </Menu>
      ) : (
        <IconButton label="添加附件" icon={<Paperclip />} onClick={askForFiles} />
      )}
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          target.value = ""; // or the same file could not be picked again
        }}
      />
    </>
  );
}
