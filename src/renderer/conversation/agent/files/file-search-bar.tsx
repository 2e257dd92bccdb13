/*
 * Searches the session's and the workspace's files while the user types and lists the hits below
 * the field. Each new query waits briefly, asks the host for both sources at once and stores the
 * hits together with the query they answer. Comparing that query with the one in the field tells
 * whether the list is up to date, which drives the spinner and guards the Enter key. Keys move
 * through the list while the focus stays in the field.
 */
import type { WorkspaceFileEntry } from "@riziro/shared/messages";
import { Search } from "lucide-react";
import { useEffect, useEffectEvent, useId, useRef, useState, type KeyboardEvent } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { floatingSurface } from "../../../ui/floating";
import { FoundNothing } from "../../../ui/found-nothing";
import { placeAfterKey } from "../../../ui/option-keys";
import { optionId, OptionList } from "../../../ui/option-list";
import { Spinner } from "../../../ui/spinner";
import { TextField } from "../../../ui/text-field";
import { joinPath, parentOf, pathBelow } from "../../../lib/paths";
import { usePlaces, type SessionPlaces } from "./session-places";

export interface FileHit {
  name: string;
  path: string;
  /** The folder that it lies in, as short as it can be told. */
  parent: string;
  isDirectory: boolean;
  source: WorkspaceFileEntry["source"];
}

const DELAY_MS = 300;
const HITS_PER_SOURCE = 30;
const HEADINGS = { session: "会话文件", workspace: "工作区文件" };

async function searchFiles(places: SessionPlaces, query: string): Promise<FileHit[]> {
  const { cwd, ownFolder, sharedFolder, attachedToSession, attachedToWorkspace } = places;
  // Searches one root together with more paths attached to it. The limit holds for each source, so
  // a query brings at most what two calls return.
  async function hitsIn(source: FileHit["source"], root: string, more: string[]): Promise<FileHit[]> {
    // A failed search is logged and counts as no hits, so the other source's hits still appear.
    const found = await desktopAPI.searchWorkspaceFiles(root, query, HITS_PER_SOURCE, more).catch((error: unknown) => {
      console.error("[FileSearchBar] 搜索失败:", error);
    });
    return (found?.entries ?? []).map(({ name, path, type }) => {
      // Takes the path from the folder around an attached one, so that the attached folder's own
      // name stays in it: a hit at /x/data/a/b.csv below an attached /x/data is told as data/a. If
      // no attached folder fits, the path stays as it came.
      const short = more.map((folder) => pathBelow(parentOf(folder), path)).find(Boolean) ?? path;
      return { name, path: joinPath(root, path), parent: parentOf(short), isDirectory: type === "dir", source };
    });
  }
  const shared = [...attachedToWorkspace.directories, ...attachedToWorkspace.files];
  // In a session without a project the workspace source is the shared folder. With a project it is
  // the working folder, and the shared folder is searched as one of the extra paths.
  const lists = await Promise.all([
    hitsIn("session", ownFolder, [...attachedToSession.directories, ...attachedToSession.files]),
    cwd === ownFolder ? hitsIn("workspace", sharedFolder, shared) : hitsIn("workspace", cwd, [sharedFolder, ...shared]),
  ]);
  // Drops repeated hits within a source. The source is part of the key, so a path found in both
  // stays in both groups.
  return [...new Map(lists.flat().map((hit) => [hit.source + hit.path, hit])).values()];
}

/** Finds the session's and the workspace's files by name. */
export function FileSearchBar({ onPick }: { onPick(hit: FileHit): void }) {
  const places = usePlaces();
  const listId = useId();
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [answer, setAnswer] = useState({ query: "", hits: [] as FileHit[] });
  const [active, setActive] = useState(0);
  const [isDismissed, setIsDismissed] = useState(false);
  const query = text.trim();
  // An effect event reads the latest places without making them a reason to search again; only a
  // new query is.
  const search = useEffectEvent(() => searchFiles(places, query));

  useEffect(() => {
    // Clearing the timer stops a search that has not begun, and this flag drops the answer of one
    // already under way, so a slow old answer cannot replace a newer one.
    let isCurrent = true;
    const find = async () => {
      const hits = query ? await search() : [];
      if (!isCurrent) return;
      setAnswer({ query, hits });
      setActive(0);
    };
    // An empty query does not wait, so clearing the field empties the answer at once.
    const timer = setTimeout(() => void find(), query ? DELAY_MS : 0);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [query]);

  const { hits } = answer;
  const isAsking = query !== "" && !isDismissed;
  // Looks at the answer's query, not the field's, so the former hits stay in view while the next
  // search runs and the list does not flicker.
  const isOpen = isAsking && answer.query !== "";
  // The value is the hit's place as text, which pick turns back into a number. The heading carries
  // the count for its source, such as "会话文件 12".
  const options = hits.map(({ name, parent, isDirectory, source }, place) => ({
    value: String(place),
    label: name,
    description: parent,
    icon: <FileTypeIcon name={name} isDirectory={isDirectory} />,
    group: `${HEADINGS[source]} ${hits.filter((hit) => hit.source === source).length}`,
  }));

  function pick(place: number): void {
    // Leaving the field sets isDismissed and so closes the list, while the typed text stays.
    input.current?.blur();
    onPick(hits[place]!);
  }

  function onKeyDown(event: KeyboardEvent): void {
    // During input with an input method, Enter and Escape belong to the composition and must not
    // pick or clear anything.
    if (event.nativeEvent.isComposing || query === "") return;
    // Enter picks only when the answer belongs to the present query. Someone who types on and
    // presses Enter at once would otherwise open a hit of the former search.
    const next = isOpen && event.key.startsWith("Arrow") ? placeAfterKey(options, active, event.key) : undefined;
    if (next !== undefined) setActive(next);
    // Only an empty field leaves the key to the panel, which closes.
    else if (event.key === "Escape") setText("");
    else if (event.key === "Enter" && isAsking && hits[active] && answer.query === query) pick(active);
    else return;
    // Reached only by keys that were used here; others have returned and keep their usual effect.
    event.preventDefault();
  }

  return (
    <div className="relative">
      <TextField
        ref={input}
        role="combobox"
        aria-label="搜索文件"
        aria-expanded={isOpen}
        aria-controls={listId}
        aria-activedescendant={isOpen ? optionId(listId, active) : undefined}
        placeholder="搜索文件..."
        icon={query && query !== answer.query ? <Spinner /> : <Search />}
        value={text}
        onChange={(typed) => {
          // Typing brings back a list that was dismissed.
          setText(typed);
          setIsDismissed(false);
        }}
        onKeyDown={onKeyDown}
        onClick={() => setIsDismissed(false)}
        onBlur={() => setIsDismissed(true)}
      />
      {isOpen && (
        <div
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          className={`${floatingSurface} absolute inset-x-0 top-full mt-1 flex max-h-80 flex-col`}
        >
          {hits.length === 0 ? (
            <p className="px-3 py-2 text-muted-foreground">
              <FoundNothing>没有匹配的文件</FoundNothing>
            </p>
          ) : (
            <OptionList
              id={listId}
              label="找到的文件"
              options={options}
              chosen={null}
              active={active}
              onActivate={setActive}
              onChoose={(place) => pick(Number(place))}
            />
          )}
        </div>
      )}
    </div>
  );
}
