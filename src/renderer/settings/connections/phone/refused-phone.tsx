/*
 * Tells the person at the computer why a phone was last turned away. The pairing log is read at
 * once and then every five seconds, and lastRefusalIn picks the refusal to show, if there is one.
 */
import type { PairingAuditEntry } from "@riziro/shared/messages";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { Notice } from "../../../ui/notice";
import { lastRefusalIn } from "./last-refusal";

const POLL_MS = 5000;

/** A phone that is turned away learns no reason: it may be a stranger's. */
export function RefusedPhone() {
  const [audit, setAudit] = useState<{ entries: PairingAuditEntry[]; readAt: number }>();
  useEffect(() => {
    const read = () =>
      void desktopAPI.getRemotePairingAudit().then(
        (entries) => setAudit({ entries, readAt: Date.now() }),
        (error: unknown) => console.warn("[手机] 配对记录没能读取:", error),
      );
    read();
    const timer = setInterval(read, POLL_MS);
    // Without this the reading would go on after the panel is closed.
    return () => clearInterval(timer);
  }, []);
  // Judged by the time of the last successful read; when a read fails, the previous entries and
  // notice stay.
  const refusal = audit && lastRefusalIn(audit.entries, audit.readAt);
  if (!refusal) return null;
  const time = new Date(refusal.at).toLocaleTimeString("zh-CN", { hour: "2-digit", minute: "2-digit" });
  return (
    <Notice tone="warning" title={`${time} 有手机没能连上`}>
      {refusal.reason}
    </Notice>
  );
}
