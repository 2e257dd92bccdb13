/*
 * Lays out a workspace's memory files beside an editor for the one that is open. While a search is
 * typed, its results take the place of the file list, but both open a file through the same files
 * state, by its shown path. Links inside a note take that way too, once the host has found the
 * note they name. The summary from the host is needed only to learn where the open file lies on
 * disk. Below the list stands a control that starts a session to gather memory from past
 * conversations.
 */
import { Brain, ExternalLink, Sparkles } from "lucide-react";
import { useSetAtom, useStore } from "jotai";
import { useCallback, useState } from "react";
import { aloud } from "../../lib/aloud";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { activeMainViewAtom, leaveEditsAtom } from "../../state";
import { WikilinkNavigationContext } from "../../timeline";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { IconButton } from "../../ui/icon-button";
import { Select } from "../../ui/select";
import { TextFileEditor, TextFileList } from "../text-files";
import { FilesBesideEditor } from "./files-beside-editor";
import { historyRanges, startMemoryInitSession, type MemoryHistoryRange } from "./memory-init";
import { MemorySearchResults } from "./memory-search";
import { LinkedNote } from "./note-links";
import { useMemoryFiles } from "./use-memory-files";
import { absolutePathOf, createWorkspaceMemoryFolder, findInProfile, shownPathOf } from "./workspace-memory-folder";

/**
 * Limits only what the host's search is asked for. The profile's own hit comes on top, so 20 notes
 * and the profile make 21 results.
 */
const MOST_HITS = 20;

/** Another workspace needs another key. */
export function WorkspaceMemoryPanel({ workspaceSlug, search }: { workspaceSlug: string; search: string }) {
  // Made once for as long as the panel is mounted, so useMemoryFiles gets the same object at each
  // render. A changed slug alone would leave the old folder in use, hence the need for another
  // key.
  const [folder] = useState(() => createWorkspaceMemoryFolder(workspaceSlug));
  const files = useMemoryFiles(folder);
  const show = useSetAtom(activeMainViewAtom);
  // The profile's hit comes before those of the archive search. Both kinds are brought to the same
  // shape, with the shown path that files.open takes. The function stays the same until the slug
  // changes, so typing does not hand the results a new one at each render.
  const find = useCallback(
    async (query: string) => [
      ...(await findInProfile(workspaceSlug, query)),
      ...(await desktopAPI.searchMemoryArchive(workspaceSlug, query, MOST_HITS)).map((hit) => ({
        path: shownPathOf(hit),
        excerpt: hit.content,
      })),
    ],
    [workspaceSlug],
  );

  // Kept stable for the same reason: a new function at each render would look like a new source to
  // load from.
  const loadSummary = useCallback(() => desktopAPI.getWorkspaceMemorySummary(workspaceSlug), [workspaceSlug]);
  const { value: summary } = useHostData("工作区记忆", loadSummary, desktopAPI.getWorkspaceMemorySummary);
  const { file } = files;
  // Undefined until the summary is there and a file is open, and also for the profile. In those
  // cases the editor gets no button for the default app, and renderMarkdown answers undefined
  // instead of a linked note.
  const absolutePath = summary && file ? absolutePathOf(summary, file.path) : undefined;

  // The host decides which note a name means. Its answer is turned into a shown path before it is
  // opened, and a name without a note leaves the open file where it is.
  function openLinked(name: string): void {
    const opened = desktopAPI.resolveMemoryWikilink(workspaceSlug, name).then((note) => {
      if (note) files.open(shownPathOf(note));
      else toast.info(`没有叫“${name}”的记忆`);
    });
    // The whole chain is handed over, so an error while opening the note is reported like one from
    // the host.
    void aloud("没能打开记忆", opened);
  }
  return (
    <FilesBesideEditor
      files={
        search.trim() ? (
          <MemorySearchResults query={search} search={find} selected={files.file?.path} onOpen={files.open} />
        ) : (
          <TextFileList files={files} title="记忆文件" emptyHint="还没有记忆" />
        )
      }
      footer={<MemoryInit />}
    >
      <WikilinkNavigationContext value={openLinked}>
        <TextFileEditor
          files={files}
          actions={
            absolutePath && (
              <IconButton
                label="用默认应用打开"
                icon={<ExternalLink />}
                onClick={() => void aloud("没能打开文件", desktopAPI.systemOpenFile(absolutePath))}
              />
            )
          }
          renderMarkdown={(body) =>
            file && absolutePath ? (
              <LinkedNote
                workspaceSlug={workspaceSlug}
                file={file}
                absolutePath={absolutePath}
                body={body}
                onOpen={files.open}
              />
            ) : undefined
          }
          empty={
            <EmptyState
              icon={<Brain />}
              title="选择一个文件来阅读"
              description="Agent 在工作中把规则、偏好和经验写在这里；你可以随时查看和修改。关于你本人的记忆由所有工作区共享，另放一处。"
              action={<Button onClick={() => show("user-profile-files")}>关于我的记忆</Button>}
            />
          }
        />
      </WikilinkNavigationContext>
    </FilesBesideEditor>
  );
}

/**
 * Starts the session with the range chosen at that moment. The button gives start.run to
 * leaveEditsAtom instead of calling it, so that text still being edited is considered before the
 * view is left.
 */
function MemoryInit() {
  const store = useStore();
  const [range, setRange] = useState<MemoryHistoryRange>("1m");
  const leave = useSetAtom(leaveEditsAtom);
  const start = useAction("创建初始化会话失败", () => startMemoryInitSession(store, range));
  return (
    <div className="flex flex-wrap items-center gap-2 px-1 [--choice-width:112px]">
      <p className="hidden w-full text-caption text-muted-foreground @2xl:block">让 Agent 从过去的会话中整理记忆：</p>
      <Select<MemoryHistoryRange> aria-label="读取哪段历史" options={historyRanges} value={range} onChange={setRange} />
      <Button icon={<Sparkles />} isBusy={start.isBusy} onClick={() => leave(start.run)}>
        整理记忆
      </Button>
    </div>
  );
}
