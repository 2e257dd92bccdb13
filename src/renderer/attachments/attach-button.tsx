/*
 * Shows a paperclip button that asks for files at once or, when the caller can ask for folders,
 * opens a menu with both. Chosen files go to `onFiles` through the picker hook, while the folder
 * entries only call back to the owner. The upload entry is part of that menu, so `onUploadFolder`
 * has no effect without `onAskForFolder`.
 */
import { FilePlus2, FolderPlus, FolderUp, Paperclip } from "lucide-react";
import { IconButton } from "../ui/icon-button";
import { Menu, MenuItem } from "../ui/menu";
import { useFilePicker } from "./file-picker";

interface AttachButtonProps {
  onFiles(files: File[]): void;
  /** With it the button offers folders too. */
  onAskForFolder?(): void;
  /** For an agent on another machine: folders of this one, as copies. */
  onUploadFolder?: (() => void) | undefined;
}

export function AttachButton({ onFiles, onAskForFolder, onUploadFolder }: AttachButtonProps) {
  const { picker, askForFiles } = useFilePicker(onFiles);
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
          {onUploadFolder && (
            <MenuItem icon={<FolderUp />} onSelect={onUploadFolder}>
              上传这台电脑上的文件夹
            </MenuItem>
          )}
        </Menu>
      ) : (
        <IconButton label="添加附件" icon={<Paperclip />} onClick={askForFiles} />
      )}
      {picker}
    </>
  );
}
