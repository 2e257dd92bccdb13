/*
 * Lays out the Feishu settings page: the bot list first, then session mirroring, the capability
 * session and the permission guide, with the Lark tools and the chat bindings folded away. The
 * scan dialog is rendered inside the list's head, because only there can its save handler reach
 * the list's reload.
 */
import { useState } from "react";
import { Disclosure } from "../../../ui/disclosure";
import { BotList } from "../bots-panel";
import type { BotPlatform } from "../platforms";
import { CapabilitySession } from "./capability-session";
import { ConnectionCard } from "./connection-card";
import { FeishuBindings } from "./feishu-bindings";
import { LarkTools } from "./lark-tools";
import { PermissionGuide } from "./permission-guide";
import { ScanDialog } from "./scan-dialog";
import { SessionMirror } from "./session-mirror";

/** Feishu makes a bot for whoever scans a code, and everything else is for those who want more. */
export function FeishuPanel({ platform }: { platform: BotPlatform }) {
  // The dialog is mounted only while this is true, so each opening begins a new registration and
  // closing it runs the hook's cleanup.
  const [isScanning, setIsScanning] = useState(false);
  return (
    <div className="flex flex-col gap-6">
      <BotList
        platform={platform}
        renderHead={(bots) => (
          <>
            <ConnectionCard {...bots} platform={platform} onScan={() => setIsScanning(true)} />
            {isScanning && (
              <ScanDialog
                onClose={() => setIsScanning(false)}
                onSave={async (made) => {
                  // A rejected save skips the reload and passes on to the dialog, which then
                  // offers to save again.
                  await platform.save(made);
                  bots.reload();
                }}
              />
            )}
          </>
        )}
      />
      <SessionMirror platform={platform} />
      <CapabilitySession />
      <PermissionGuide />
      <Disclosure title="官方 Lark MCP 和命令行工具">
        <LarkTools />
      </Disclosure>
      <Disclosure title="绑定管理">
        <FeishuBindings platform={platform} />
      </Disclosure>
    </div>
  );
}
