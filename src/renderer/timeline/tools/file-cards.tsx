/*
 * Draws what reading, searching in files and listing files have returned. Each view parses the raw
 * text of the result, shows a first part of it and lets the person unfold the rest. A path goes
 * two ways from there: one form is opened by a click, another, shortened for the session, is what
 * the person reads. `FileLines` takes lines that are already parsed, so a change can be drawn with
 * it as well as a read.
 */
import { FileText } from "lucide-react";
import { useStore } from "jotai";
import { use, useMemo, useState, type ReactNode } from "react";
import { PictureSessionContext } from "../../attachments";
import { legiblePath } from "../../lib/display-path";
import { legibleName } from "../../lib/paths";
import { agentStateOf, agentWorkspacesAtom } from "../../state/agents";
import { Button } from "../../ui/button";
import { PathText } from "../../ui/path-text";
import { FileWords } from "../files/file-path-chip";
import { CodeLines, type CodeLine } from "../code/code-lines";
import {
  foundFile,
  isCutSearch,
  limitGrepMatches,
  parseGrepOutput,
  pathInSession,
  readLines,
  withoutRemarks,
} from "./file-results";
import { OutputCollapse } from "./output-collapse";
import { cardPadding, PlainOutput } from "./plain-output";
import { pathOf, startLineOf, textField } from "./tool-call";

interface CardProps {
  input: unknown;
  result: string;
}

/**
 * Of 1,000 lines, 300 are drawn and the button offers the other 700.
 */
const linesAtFirst = 300;
/**
 * Measured against the matches of all files together: of 40, the button offers 25.
 */
const matchesAtFirst = 15;

interface FileHeadingProps {
  path: string;
  /** The file that is meant, where the path is not all of it. */
  opens?: string;
  isEdited?: boolean;
  children?: ReactNode;
}

/** How a path is written for the person. */
function useShownPath(): (path: string) => string {
  // The store is read during the render, without a subscription: a later change of the session or
  // its workspace does not redraw the path by itself.
  const store = useStore();
  const sessionId = use(PictureSessionContext);
  // Outside a session there is no project to relate the path to. No hook follows this return, so
  // the order of hooks stays the same.
  if (!sessionId) return legiblePath;
  const workspaceId = store.get(agentStateOf(sessionId).record)?.workspaceId;
  // Stays undefined when the session or its workspace is not found, and `pathInSession` is then
  // called without a root.
  const projectRoot = store.get(agentWorkspacesAtom).find(({ id }) => id === workspaceId)?.rootPath;
  return (path) => legiblePath(pathInSession(path, sessionId, projectRoot));
}

/**
 * `path` is what is written and `opens` what a click leads to. They differ in a search, where the
 * reported path may have to be joined with the place searched.
 */
function FileHeading({ path, opens = path, isEdited, children }: FileHeadingProps) {
  const shown = useShownPath();
  return (
    <p className="flex h-7 items-center gap-1.5 border-b border-border bg-field-hover px-3 text-caption text-muted-foreground">
      <FileText aria-hidden className="size-3.5 shrink-0" />
      <PathText title={legiblePath(path)}>
        <FileWords path={opens} isEdited={isEdited}>
          {shown(path)}
        </FileWords>
      </PathText>
      {children}
    </p>
  );
}

export function ReadResultView({ input, result }: CardProps) {
  const path = pathOf(input);
  // Numbering starts at the line the call asked for, or at 1 if it named none.
  const lines = useMemo(() => readLines(withoutRemarks(result), startLineOf(input) ?? 1), [result, input]);
  return <FileLines path={path} lines={lines} />;
}

interface FileLinesProps {
  path: string;
  lines: readonly CodeLine[];
  isEdited?: boolean;
}

export function FileLines({ path, lines, isEdited = false }: FileLinesProps) {
  const [isWhole, setIsWhole] = useState(false);
  // Keeps the same array between renders, so `CodeLines` gets new lines only when the card is
  // folded or unfolded or the lines themselves change.
  const shown = useMemo(() => (isWhole ? lines : lines.slice(0, linesAtFirst)), [isWhole, lines]);
  return (
    <>
      {/* The name alone has been said by whoever shows the card. */}
      {path !== legibleName(path) && <FileHeading path={path} isEdited={isEdited} />}
      <CodeLines path={path} lines={shown} />
      {lines.length > linesAtFirst && (
        <div className="flex border-t border-border p-1 text-muted-foreground">
          <Button size="small" kind="quiet" onClick={() => setIsWhole(!isWhole)}>
            {isWhole ? "收起" : `全部展开 (还剩 ${(lines.length - linesAtFirst).toLocaleString()} 行)`}
          </Button>
        </div>
      )}
    </>
  );
}

export function GrepResultView({ input, result }: CardProps) {
  // The headings take their full counts from here by position, so `limitGrepMatches` has to keep
  // the groups in order and may leave out only later ones.
  const groups = useMemo(() => parseGrepOutput(result), [result]);
  const [isWhole, setIsWhole] = useState(false);
  // Text in which no match is recognised, such as a message, is shown as it came. The return has
  // to stay below the hooks.
  if (groups.length === 0) return <PlainOutput text={result} />;
  const searched = pathOf(input);
  const total = groups.reduce((count, { matches }) => count + matches.length, 0);
  return (
    <div className="text-caption">
      <p className="px-3 py-1.5 text-muted-foreground">
        {isCutSearch(result) && "前 "}
        {total} 个匹配，{groups.length} 个文件
      </p>
      {limitGrepMatches(groups, isWhole ? Infinity : matchesAtFirst).map(({ file, matches }, group) => (
        <section key={file} className="border-t border-border">
          <FileHeading path={file} opens={foundFile(searched, file)}>
            ({groups[group]!.matches.length})
          </FileHeading>
          <div className="py-1 font-mono leading-5">
            {matches.map(({ line, content }, index) => (
              <p key={index} className="flex gap-3 px-3">
                <span className="min-w-[4ch] shrink-0 text-end select-none">
                  <FileWords path={foundFile(searched, file)} line={line}>
                    {line}
                  </FileWords>
                </span>
                <span className="truncate">{emphasised(content.trim(), textField(input, "pattern"))}</span>
              </p>
            ))}
          </div>
        </section>
      ))}
      {total > matchesAtFirst && (
        <div className="flex border-t border-border p-1 text-muted-foreground">
          <Button size="small" kind="quiet" onClick={() => setIsWhole(!isWhole)}>
            {isWhole ? "收起" : `还有 ${total - matchesAtFirst} 条匹配，展开后可见`}
          </Button>
        </div>
      )}
    </div>
  );
}

/** The pattern is taken as words, with "|" between them: run as an expression, a model's pattern could freeze the page. */
function emphasised(content: string, pattern: string): ReactNode {
  // Empty words go: "a||b" gives "a" and "b". An empty alternative would match between all
  // characters and cut the text to pieces.
  const words = pattern.split("|").filter(Boolean);
  if (words.length === 0) return content;
  // First a backslash before a sign is taken off, then every special sign gets one. So `log\(`
  // becomes `log(` and then `log\(` again, while `a.b` becomes `a\.b` and matches just that dot.
  const literal = words.map((word) => word.replace(/\\(\W)/g, "$1").replace(/[$()*+.?[\\\]^{|}]/g, "\\$&"));
  // Splitting by a captured group keeps the matches, at the odd places: "my Foo()" with "foo"
  // gives "my ", "Foo" and "()". This holds only while the expression has a single group, which
  // the escaping ensures.
  return content.split(new RegExp(`(${literal.join("|")})`, "i")).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <mark key={index} className="rounded-xs bg-warning/20 text-current">
        {piece}
      </mark>
    ),
  );
}

export function GlobResultView({ input, result }: CardProps) {
  const searched = pathOf(input);
  // Taken once for the whole list, since a hook cannot be called for each row inside `map`.
  const shown = useShownPath();
  // Used for the count over the whole result and again for the part that is unfolded, so both skip
  // blank lines and the "No files found" sentence. An empty search therefore counts 0.
  const filesIn = (text: string) => text.split("\n").filter((line) => line.trim() && !/^No files found/.test(line));
  return (
    <div className={`${cardPadding} text-caption`}>
      <p className="text-muted-foreground">{filesIn(result).length} 个文件</p>
      <OutputCollapse
        content={result}
        previewLines={20}
        revealStep={50}
        renderContent={(text) => (
          <ul className="mt-1 empty:hidden">
            {filesIn(text).map((path, index) => (
              <li key={index} className="flex h-5.5 items-center gap-1.5">
                <FileText aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
                <span className="truncate font-mono">
                  <FileWords path={foundFile(searched, path)}>{shown(path)}</FileWords>
                </span>
              </li>
            ))}
          </ul>
        )}
      />
    </div>
  );
}
