/*
 * Shows a picture or film by its address, with its title beneath. Addresses of files are first
 * resolved by the host, and until that succeeds the name and the written address stand in their
 * place. Films from the web become a link, other films a player, and pictures go to one of two
 * components, depending on whether they are local.
 */
import type { FileAccess } from "@riziro/shared/messages";
import { useCallback } from "react";
import { InlinePicture } from "../../attachments";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { MarkdownLink } from "../../timeline/markdown/markdown-link";
import { MarkdownPicture } from "../../timeline/markdown/markdown-picture";

interface MediaFigureProps {
  isFilm: boolean;
  src: string;
  title: string;
  alt?: string;
  poster?: string;
  access: FileAccess | undefined;
}

export function MediaFigure({ isFilm, src, title, alt, poster, access }: MediaFigureProps) {
  const isLocal = !/^(?!file:)[a-z][a-z\d+.-]+:/i.test(src);
  const address = useAddress(src, access);
  const posterAddress = useAddress(poster ?? "", access);
  // Empty texts are passed over too, not only absent ones.
  const name = alt || title || (isFilm ? "视频" : "图片");
  return (
    <>
      {isLocal && !address ? (
        <span className="text-control text-muted-foreground">
          {name}（{src}）
        </span>
      ) : isFilm && /^https?:/i.test(src) ? (
        // Pages load nothing from elsewhere, and a player without its film says nothing.
        <span className="text-control text-muted-foreground">
          来自网络的视频，<MarkdownLink href={src}>在浏览器中播放“{name}”</MarkdownLink>
          <span className="line-clamp-3 font-mono text-caption break-all">{src}</span>
        </span>
      ) : isFilm ? (
        <video
          controls
          preload="metadata"
          // So that a picture of the document can show what the film does.
          crossOrigin="anonymous"
          src={address}
          poster={posterAddress}
          className="max-h-130 max-w-full rounded-md"
        />
      ) : isLocal ? (
        <InlinePicture address={address!} name={name} />
      ) : (
        <MarkdownPicture address={src} name={name} />
      )}
      {title && <figcaption className="mt-1 text-caption text-muted-foreground">{title}</figcaption>}
    </>
  );
}

/** Where the page finds a file that a text names; the host decides whether it may. */
function useAddress(written: string, access: FileAccess | undefined): string | undefined {
  const isFile = written !== "" && !/^(?!file:)[a-z][a-z\d+.-]+:/i.test(written);
  const load = useCallback(
    async () => (isFile ? ((await desktopAPI.resolveFilePath(pathOf(written), access))?.url ?? null) : null),
    [isFile, written, access],
  );
  const { value } = useHostData("图片", load);
  // Undefined for a file that is still being looked up or was not found, and for an empty address,
  // such as a missing poster.
  return isFile ? (value ?? undefined) : written || undefined;
}

function pathOf(address: string): string {
  const path = address.replace(/^file:\/\/(?:localhost)?/, "").replace(/^\/(?=[a-z]:)/i, "");
  try {
    return decodeURIComponent(path);
  } catch {
    // A lone percent sign, as in 100%.png, cannot be decoded and is part of the name.
    return path;
  }
}
