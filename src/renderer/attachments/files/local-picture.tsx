import { useCallback, useEffect, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { legibleName } from "../../lib/paths";
import { useHostData } from "../../lib/use-host-data";
import { useFilesVersion } from "../../state/files-version";
import { TooComplexPicture, useIsTooComplex } from "../complex-drawings";
import { Picture } from "../picture";
import { savePicture } from "../picture-actions";
import { useFileAccess } from "./find-file";

interface LocalPictureProps {
  sessionId: string;
  path: string;
  name: string;
  /** Where the host knows no such picture, or may not show it. */
  fallback: ReactNode;
}

/** A picture that a text shows out of the session's files. */
export function LocalPicture({ sessionId, path, name, fallback }: LocalPictureProps) {
  const access = useFileAccess(sessionId);
  const load = useCallback(() => desktopAPI.resolveFilePath(path, access), [path, access]);
  const { value, isLoading, reload } = useHostData("图片", load);
  // A reply often names a picture before it has been drawn.
  const version = useFilesVersion();
  const isMissing = !value;
  useEffect(() => {
    if (isMissing && version > 0) reload();
  }, [isMissing, version, reload]);
  const isTooComplex = useIsTooComplex(value?.url, value?.resolvedPath ?? "");
  if (!value) return isLoading ? null : fallback;
  if (isTooComplex !== false) return isTooComplex && <TooComplexPicture name={name} />;
  const { url, resolvedPath: localPath } = value;
  const save = () => void savePicture({ localPath, filename: legibleName(localPath), mediaType: "" }, url, sessionId);
  return <Picture address={url} name={name} className="max-h-105 min-h-6 min-w-6 object-scale-down" onSave={save} />;
}
