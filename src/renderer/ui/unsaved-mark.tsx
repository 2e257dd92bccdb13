/** Beside a file's name where files are listed. */
export const UnsavedMark = () => (
  <span title="有未保存的修改，打开它就能接着改" className="shrink-0 text-caption text-warning">
    未保存
  </span>
);
