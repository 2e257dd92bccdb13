/*
 * Picks the view for a text file: tables for .csv and .tsv, otherwise an editor. It can be written
 * in only if the kind of file, the props and the file as read all allow it.
 */
import type { TextFile } from "@riziro/shared/messages";
import { getPreviewCapability } from "@riziro/shared/preview";
import type { PreviewViewProps } from "../preview-view";
import { EditingFrame } from "./editing-frame";
import { TableView } from "./table-view";
import { TextContent } from "./text-content";
import { TextEditor } from "./text-editor";
import { useEditedText } from "./use-edited-text";

export function TextView(props: PreviewViewProps) {
  const { filePath, line, isReadOnly } = props;
  // Comes before the question of editing, so tables are read-only here.
  if (/\.[ct]sv$/i.test(filePath)) return <TableView {...props} />;
  const isEditable = getPreviewCapability(filePath).editable === true && !isReadOnly;
  return (
    <TextContent {...props}>
      {(file, saved) =>
        isEditable && file.isWritable ? (
          <WritableText {...props} file={file} saved={saved} />
        ) : (
          <TextEditor name={filePath} text={file.content} line={line} isReadOnly />
        )
      }
    </TextContent>
  );
}

/**
 * A component of its own, because `useEditedText` is a hook and needs the file, which is known
 * only inside the render function of `TextContent`.
 */
function WritableText({ file, saved, ...props }: PreviewViewProps & { file: TextFile; saved(text: string): void }) {
  // Typing goes through `edit` into the draft and returns as `text`; `basedOn` tells the editor
  // whose change it is.
  const edited = useEditedText(props, file, saved);
  return (
    <EditingFrame edited={edited}>
      <TextEditor
        name={props.filePath}
        text={edited.text}
        basedOn={edited.basedOn}
        line={props.line}
        isReadOnly={false}
        onChange={edited.edit}
      />
    </EditingFrame>
  );
}
