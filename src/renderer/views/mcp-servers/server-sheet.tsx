/*
 * Puts the server form of a workspace into a side sheet and decides which server it shows. The
 * sheet takes a snapshot of the server when it opens and gives the form a new key each time.
 * Leaving goes through a shared atom that is given the question about unsaved edits. The server
 * managed by the Lark integration gets a notice in place of the form.
 */
import type { ShownMcpEntry } from "@riziro/shared/messages";
import { useAtom, useSetAtom } from "jotai";
import { Plug } from "lucide-react";
import { useState } from "react";
import { remembered } from "../../lib/remembered";
import { leaveEditsAtom } from "../../state";
import { Button } from "../../ui/button";
import { Sheet } from "../../ui/sheet";
import { McpServerForm, type StoredServer } from "./server-form";
import { isLarkServer } from "./server-list";

interface McpServerSheetProps {
  isOpen: boolean;
  /** Absent for a new one. */
  server: StoredServer | undefined;
  workspaceSlug: string;
  onSave(server: StoredServer | undefined, name: string, entry: ShownMcpEntry): Promise<void>;
  onTried(): void;
  onClose(): void;
}

/**
 * Shared with the sheet for global servers, so a width set in one also applies to the other.
 */
export const serverSheetWidthAtom = remembered("riziro-mcp-server-sheet-width", 520);
export const LEAVING = "这个服务器有未保存的修改，确定离开吗？";

export function McpServerSheet({ isOpen, workspaceSlug, onSave, onTried, onClose, ...props }: McpServerSheetProps) {
  const [width, setWidth] = useAtom(serverSheetWidthAtom);
  const leave = useSetAtom(leaveEditsAtom);
  // The count is the form's key: opening the same server twice still gives a fresh form, without
  // the edits discarded before.
  const [opened, setOpened] = useState({ server: props.server, count: 0 });
  const [wasOpen, setWasOpen] = useState(isOpen);
  // The server with which the sheet was opened stays, also while the sheet leaves and when the list is loaded again.
  if (isOpen !== wasOpen) {
    // Both states are set during render, so React renders again with them before showing anything.
    // This one must be set on every change, or the condition would stay true and the rendering
    // would not end.
    setWasOpen(isOpen);
    if (isOpen) setOpened({ server: props.server, count: opened.count + 1 });
  }
  // From here on the snapshot is used, also for onSave, so the parent learns which server was
  // being edited and not which one it passes now.
  const { server } = opened;
  return (
    <Sheet
      isOpen={isOpen}
      onClose={() => leave(onClose, LEAVING)}
      icon={<Plug aria-hidden />}
      title={server ? `编辑 MCP 服务器 ${server.name}` : "添加 MCP 服务器"}
      description="MCP 服务器给 Agent 带来新的工具，例如读写数据库、操作网页服务。"
      width={width}
      onWidthChange={setWidth}
    >
      {server && isLarkServer(server.name, server.entry) ? (
        <LarkNotice onClose={onClose} />
      ) : (
        <McpServerForm
          key={opened.count}
          server={server}
          workspaceSlug={workspaceSlug}
          onSave={(name, entry) => onSave(server, name, entry)}
          onTried={onTried}
          onCancel={() => leave(onClose, LEAVING)}
        />
      )}
    </Sheet>
  );
}

/**
 * Has no fields and so nothing to lose, which is why it closes directly without the question.
 */
function LarkNotice({ onClose }: { onClose(): void }) {
  return (
    <div className="flex flex-col items-start gap-3 px-5 py-4 text-control">
      <h3 className="font-medium">官方 Lark MCP</h3>
      <p className="text-muted-foreground">
        此服务器由 Riziro 的飞书集成托管。它的 <code className="font-mono">--tools</code>{" "}
        参数内部使用逗号列表，不能通过通用 MCP 编辑器修改，否则会被拆成多个命令行参数并导致服务断开。
      </p>
      <p className="text-muted-foreground">
        请到 <strong className="font-medium text-foreground">设置 → 远程连接 → 飞书</strong> 中使用“官方 Lark
        MCP”区域完成凭据保存、用户授权、连接测试、启用或停用。
      </p>
      <Button onClick={onClose}>关闭</Button>
    </div>
  );
}
