/*
 * Loads the old and new text of one changed file and shows either their difference or one line
 * that says why there is none. The load runs through useFileData with the panel's version, and the
 * two texts reach ChangePreview in the shape of an Edit tool call.
 */
import { useCallback, useMemo } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { ChangePreview } from "../../../../timeline";
import { useFileData, usePlaces } from "../session-places";

interface FileDiffProps {
  dirPath: string;
  filePath: string;
  gitRoot: string;
  baseRef: string | undefined;
}

const OMITTED = { binary: "二进制文件，无法显示差异", "too-large": "文件太大，无法显示差异" };
/**
 * Makes CRLF and lone CR into LF and drops one final line end, so "a\r\nb\r\n" and "a\nb" count as
 * equal.
 */
const withoutLineEnds = (text: string) => text.replace(/\r\n?/g, "\n").replace(/\n$/, "");

export function FileDiff({ dirPath, filePath, gitRoot, baseRef }: FileDiffProps) {
  const { sessionId, version } = usePlaces();
  const load = useCallback(async () => {
    const contents = await desktopAPI.getDiffContents({ dirPath, filePath, gitRoot, sessionId, baseRef });
    if (!contents) throw new Error("访问路径不在允许范围内");
    return contents;
  }, [dirPath, filePath, gitRoot, sessionId, baseRef]);
  const { value, failure } = useFileData(load, version);
  const { oldContent = "", newContent = "", omitted } = value ?? {};
  const edit = useMemo(
    () => ({ file_path: filePath, old_string: oldContent, new_string: newContent, start_line: 1 }),
    [filePath, oldContent, newContent],
  );
  if (!value && !failure) return null;

  const isSame = withoutLineEnds(oldContent) === withoutLineEnds(newContent);
  // Read only when isSame holds: "a\r\n" and "a\n" differ in line ends alone, and equal texts are
  // told apart by being empty or not.
  const sameNote = oldContent !== newContent ? "只有换行符不同" : newContent ? "内容没有变化" : "文件是空的";
  const note = failure ?? (omitted ? OMITTED[omitted] : isSame && sameNote);
  return (
    <div className="px-1.5 pt-1 pb-2 select-text">
      {note ? (
        <p className="pl-6 text-caption text-muted-foreground">{note}</p>
      ) : (
        <ChangePreview toolName="Edit" input={edit} />
      )}
    </div>
  );
}
