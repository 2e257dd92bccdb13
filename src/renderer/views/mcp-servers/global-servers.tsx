/*
 * Shows the MCP servers that are defined once and allowed in chosen workspaces, and lets the user
 * add, edit and delete them. The parent loads the list with the exported hook and passes the
 * result in; the list component filters it and owns the state of the editor and of the delete
 * question. A save or a deletion goes through the desktop API and then raises a shared revision
 * counter. The editor wraps the common server form, adds the choice of workspaces, and merges that
 * choice with the stored one just before saving.
 */
import type { AgentWorkspace, ShownGlobalMcp } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Pencil, Plug, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom, coreTargetStateAtom, leaveEditsAtom } from "../../state";
import { offersResource } from "../../state/core-target/core-rules";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FoundNothing } from "../../ui/found-nothing";
import { hasAllWords } from "../../ui/option";
import { Sheet } from "../../ui/sheet";
import { StatusNotice } from "../../ui/status-notice";
import { SectionActions, useCapabilityData, WorkspaceMultiPicker } from "../sharing";
import { McpServerForm } from "./server-form";
import { LEAVING, serverSheetWidthAtom } from "./server-sheet";

interface GlobalMcpServersProps {
  workspaces: readonly AgentWorkspace[];
  /**
   * What the hook below returned in the parent. This component only reads it and asks for a
   * reload, and does not start a load of its own.
   */
  servers: ReturnType<typeof useGlobalMcpServers>;
  search: string;
}

export const useGlobalMcpServers = () => useCapabilityData("全局 MCP", desktopAPI.listGlobalMcpServers);

/** The servers that are described once for several workspaces. */
export function GlobalMcpServers({ workspaces, search, ...props }: GlobalMcpServersProps) {
  const { value: servers, failure, reload } = props.servers;
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  // The updater form adds to the latest number, so two changes in quick succession both count.
  const changed = () => tellOthers((count) => count + 1);
  // The count serves as the editor's key. It goes up with each opening, which mounts a fresh form
  // with the right starting values, and stays the same on closing, so the content does not change
  // while the sheet leaves.
  const [editor, setEditor] = useState<{ isOpen: boolean; definition?: ShownGlobalMcp; count: number }>({
    isOpen: false,
    count: 0,
  });
  // Builds the state anew instead of spreading the old one. Otherwise the definition edited last
  // would turn up again when a new server is added.
  const open = (definition?: ShownGlobalMcp) =>
    setEditor({ isOpen: true, count: editor.count + 1, ...(definition && { definition }) });
  const [question, setQuestion] = useState({ isOpen: false, name: "" });
  // The name stays, so the title of the question does not lose it while the dialog closes.
  const closeQuestion = () => setQuestion((asked) => ({ ...asked, isOpen: false }));
  // If the deletion fails, the two steps after it are skipped: the question stays open and nobody
  // is told of a change.
  const remove = useAction("删除全局 MCP 失败", async (name: string) => {
    await desktopAPI.deleteGlobalMcpServer(name);
    closeQuestion();
    changed();
  });

  const core = useAtomValue(coreTargetStateAtom);
  // Returns the reason why the Core does not offer an operation, or undefined if it does. The same
  // value disables a button and explains it in the button's title, so the two cannot disagree.
  const whyNot = (operation: string, what: string) =>
    offersResource(core, operation) ? undefined : `当前 Core 的版本不能${what}全局 MCP，请先升级 Core`;
  const whyUnlisted = whyNot("listGlobalMcpServers", "读取");
  const whyUnsaved = whyNot("saveGlobalMcpServer", "添加或修改");
  const whyKept = whyNot("deleteGlobalMcpServer", "删除");
  // Must stay below all hooks of this component, because React needs the same hooks in every
  // render, also when the Core's answer changes.
  if (whyUnlisted) return <StatusNotice message={whyUnlisted} />;

  // A list that is not there yet gives no rows either, so the empty state below also asks for
  // servers itself. Without that it would claim there are none during loading.
  const rows = servers?.filter(({ name }) => hasAllWords(name, search)) ?? [];
  const addButton = (
    <Button kind="primary" icon={<Plus />} disabled={!!whyUnsaved} title={whyUnsaved} onClick={() => open()}>
      添加服务器
    </Button>
  );
  return (
    <div className="flex flex-col gap-4">
      <SectionActions>{addButton}</SectionActions>
      <p className="text-control text-muted-foreground">
        只有勾选的工作区会使用此配置；新工作区不会自动继承。同名时使用完整的工作区配置。
      </p>
      {whyUnsaved && <StatusNotice message={whyUnsaved} />}
      {failure && <StatusNotice message={`读取所属 Core 的全局 MCP 失败：${failure}`} onRetry={reload} />}
      {!servers && !failure && <StatusNotice isLoading message="正在读取所属 Core 的全局 MCP…" />}
      {servers && rows.length === 0 && (
        <EmptyState
          icon={<Plug />}
          title={search.trim() ? <FoundNothing>没有匹配的全局 MCP</FoundNothing> : "尚无全局 MCP"}
          action={!search.trim() && addButton}
        />
      )}
      {rows.length > 0 && (
        <ul className="divide-y divide-border rounded-lg border border-border">
          {rows.map((definition) => (
            <li key={definition.name} className="flex flex-wrap items-center gap-2 px-4 py-3 text-control">
              <div className="flex min-w-0 flex-1 basis-48 flex-col gap-2.5 py-1">
                <p className="one-line font-medium">{definition.name}</p>
                <p className="one-line text-caption text-muted-foreground">
                  {definition.entry.type} · {definition.entry.enabled ? "已启用" : "已停用"} ·{" "}
                  {definition.workspaceIds.length} 个工作区
                </p>
              </div>
              <Button
                size="small"
                icon={<Pencil />}
                disabled={!!whyUnsaved}
                title={whyUnsaved}
                onClick={() => open(definition)}
              >
                编辑
              </Button>
              <Button
                size="small"
                tone="danger"
                icon={<Trash2 />}
                disabled={!!whyKept}
                title={whyKept}
                onClick={() => setQuestion({ isOpen: true, name: definition.name })}
              >
                删除
              </Button>
            </li>
          ))}
        </ul>
      )}
      <GlobalMcpEditor
        {...editor}
        key={editor.count}
        workspaces={workspaces}
        onSaved={changed}
        onClose={() => setEditor({ ...editor, isOpen: false })}
      />
      <Confirmation
        isOpen={question.isOpen}
        title={`删除全局 MCP「${question.name}」？`}
        description="所有引用它的工作区将失去此服务。本地同名配置不会删除。"
        confirmLabel={remove.isBusy ? "删除中…" : "删除"}
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => remove.run(question.name)}
        onCancel={closeQuestion}
      />
    </div>
  );
}

interface GlobalMcpEditorProps {
  isOpen: boolean;
  /** Absent for a new one. */
  definition?: ShownGlobalMcp;
  /**
   * All that can be chosen, not the ones already chosen; those come from the definition.
   */
  workspaces: readonly AgentWorkspace[];
  onSaved(): void;
  onClose(): void;
}

/**
 * Edits one global server or describes a new one. Its state is set up only when it is mounted, so
 * it relies on the parent giving it a new key for each opening.
 */
function GlobalMcpEditor({ isOpen, definition, workspaces, onSaved, onClose }: GlobalMcpEditorProps) {
  const [width, setWidth] = useAtom(serverSheetWidthAtom);
  const leave = useSetAtom(leaveEditsAtom);
  const [chosen, setChosen] = useState(definition?.workspaceIds ?? []);
  // Compares the two choices as sets: ["b", "a"] equals ["a", "b"]. Both are copied first, since
  // sort works in place and would otherwise reorder the state and the definition.
  const hasOtherChoice = [...chosen].sort().join() !== [...(definition?.workspaceIds ?? [])].sort().join();
  return (
    <Sheet
      isOpen={isOpen}
      onClose={() => leave(onClose, LEAVING)}
      icon={<Plug aria-hidden />}
      title="全局 MCP 配置"
      description="描述一次，选中的工作区都能使用。"
      width={width}
      onWidthChange={setWidth}
    >
      <McpServerForm
        server={definition}
        hasOtherChanges={hasOtherChoice}
        onSave={async (name, { isBuiltin: _, lastTestResult: __, ...entry }) => {
          // The built-in mark and the test result were taken out of the entry above, so neither is
          // sent along with a global definition.
          const mode = definition ? "update" : "create";
          // A new server has no stored choice to merge with, so the ticked workspaces are used as
          // they are.
          const workspaceIds = definition ? await withOthersChoices(definition, chosen) : chosen;
          // The definition as it was when the form was opened goes along, undefined for a new one.
          // If this call rejects, the sheet stays open and the form reports the failure.
          await desktopAPI.saveGlobalMcpServer({ name, entry, workspaceIds }, mode, definition);
          onSaved();
          onClose();
        }}
        onCancel={() => leave(onClose, LEAVING)}
      >
        <fieldset className="flex flex-col gap-1.5">
          <legend className="mb-1.5 text-control font-medium">允许使用的工作区</legend>
          <WorkspaceMultiPicker workspaces={workspaces} valueKey="id" values={chosen} onChange={setChosen} />
        </fieldset>
      </McpServerForm>
    </Sheet>
  );
}

/** Another window, or the page of a workspace, may have let it in elsewhere since the form was opened. */
async function withOthersChoices({ name, workspaceIds }: ShownGlobalMcp, chosen: readonly string[]): Promise<string[]> {
  // Asks again instead of using the list in the parent, which may be older than a change made
  // elsewhere.
  const stored = (await desktopAPI.listGlobalMcpServers()).find((each) => each.name === name);
  // A workspace counts as mine if its tick differs from the one the form was opened with, whether
  // it was set or removed.
  const isMine = (id: string) => chosen.includes(id) !== workspaceIds.includes(id);
  // If the server is no longer in the list, the workspaces from the opening are the base, and the
  // result then holds the same ids as the choice in the form.
  const others = (stored?.workspaceIds ?? workspaceIds).filter((id) => !isMine(id));
  // Opened with a and b, the user ticks c and unticks b, while d was added elsewhere. Mine are b
  // and c; the stored a, b, d keep a and d; from the choice only c is added, which gives a, d, c.
  return [...others, ...chosen.filter(isMine)];
}
