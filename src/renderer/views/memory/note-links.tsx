import { parseFrontmatterFields } from "@riziro/shared/skills";
import { Link2 } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { Markdown } from "../../timeline";
import type { OpenTextFile } from "../text-files";
import { shownPathOf } from "./workspace-memory-folder";

interface LinkedNoteProps {
  workspaceSlug: string;
  file: OpenTextFile;
  absolutePath: string;
  body: string;
  onOpen(path: string): void;
}

const linkNameOf = ({ path, stored }: OpenTextFile) =>
  parseFrontmatterFields(stored).name || path.replace(/^.*\//, "").replace(/\.md$/i, "");

/** A note, and below it the notes that name it. */
export function LinkedNote({ workspaceSlug, file, absolutePath, body, onOpen }: LinkedNoteProps) {
  const name = linkNameOf(file);
  const load = useCallback(
    () => desktopAPI.getMemoryBacklinks(workspaceSlug, absolutePath, name),
    [workspaceSlug, absolutePath, name],
  );
  const { value: links } = useHostData("引用这条记忆的笔记", load, desktopAPI.getMemoryBacklinks);
  return (
    <>
      <Markdown>{body}</Markdown>
      {links && links.length > 0 && (
        <footer className="mt-6 flex flex-wrap items-center gap-2 border-t border-border pt-3 text-caption text-muted-foreground">
          引用了它的记忆
          {links.map((link) => (
            <button
              key={link.absolutePath}
              type="button"
              title={shownPathOf(link)}
              onClick={() => onOpen(shownPathOf(link))}
              className="flex max-w-60 items-center gap-1 rounded-sm bg-muted px-1.5 py-0.5 text-foreground hover:bg-pressed"
            >
              <Link2 aria-hidden className="size-3 shrink-0" />
              <span className="truncate">{link.name}</span>
            </button>
          ))}
        </footer>
      )}
    </>
  );
}
