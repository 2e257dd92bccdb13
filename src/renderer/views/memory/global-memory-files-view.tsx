import { useAtom, useSetAtom } from "jotai";
import { Brain } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { activeMainViewAtom } from "../../state";
import { EmptyState } from "../../ui/empty-state";
import { FullScreenBody, FullScreenFrame, FullScreenHeader, FullScreenSearchBox } from "../frame";
import { TextFileEditor, TextFileList } from "../text-files";
import { FilesBesideEditor } from "./files-beside-editor";
import { globalMemoryFolder } from "./global-memory-folder";
import { MemorySearchResults } from "./memory-search";
import { requestedMemoryFileAtom } from "./requested-file";
import { useMemoryFiles } from "./use-memory-files";

const MOST_HITS = 20;

const search = async (query: string) =>
  (await desktopAPI.searchGlobalMemory(query, MOST_HITS)).map(({ relativePath, content }) => ({
    path: relativePath,
    excerpt: content,
  }));

/** The files behind "我的画像": what agents know of the person in every workspace. */
export function GlobalMemoryFilesView() {
  const show = useSetAtom(activeMainViewAtom);
  const files = useMemoryFiles(globalMemoryFolder);
  const [query, setQuery] = useState("");
  const [requested, setRequested] = useAtom(requestedMemoryFileAtom);
  const openRequested = useEffectEvent(() => {
    if (requested) files.open(requested);
    setRequested(null);
  });
  useEffect(() => openRequested(), [requested]);
  return (
    <FullScreenFrame region="user-profile" label="记忆文件">
      <FullScreenHeader
        title="记忆文件"
        subtitle="所有工作区的 Agent 共享的用户记忆"
        back={{ label: "返回我的画像", onClick: () => show("user-profile") }}
        actions={
          <FullScreenSearchBox value={query} onChange={setQuery} placeholder="搜索记忆文件" searchId="user-profile" />
        }
      />
      <FullScreenBody>
        <FilesBesideEditor
          files={
            query.trim() ? (
              <MemorySearchResults query={query} search={search} selected={files.file?.path} onOpen={files.open} />
            ) : (
              <TextFileList files={files} title="全局记忆" emptyHint="还没有记忆文件" />
            )
          }
        >
          <TextFileEditor
            files={files}
            empty={
              <EmptyState
                icon={<Brain />}
                title="选择一个文件来阅读"
                description="Agent 每轮都会看到索引 MEMORY.md，需要时再读其他文件。"
              />
            }
          />
        </FilesBesideEditor>
      </FullScreenBody>
    </FullScreenFrame>
  );
}
