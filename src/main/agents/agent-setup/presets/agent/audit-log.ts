/** Every change that an agent made or asked for, so that the person can see later what became of their presets. */
import { createLineLog } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { PresetAuditEvent } from "@riziro/shared/messages";

export type PresetAuditLog = ReturnType<typeof createPresetAuditLog>;

export function createPresetAuditLog(path: string) {
  const log = createLineLog(path);
  return {
    /** False when it is not stored; then what it tells of must not happen. */
    append(event: PresetAuditEvent): boolean {
      try {
        log.append([JSON.stringify(event)]);
        return true;
      } catch (error) {
        console.error("[Agent 预设工具] 无法写入审计记录:", error);
        return false;
      }
    },

    /** Latest first. */
    async recent(count: number): Promise<PresetAuditEvent[]> {
      const { lines } = await log.readPage(count);
      return lines.reverse().flatMap((line) => {
        try {
          const event: unknown = JSON.parse(line);
          return isRecord(event) && event.version === 1 ? [event as unknown as PresetAuditEvent] : [];
        } catch {
          return []; // one that was cut off takes no other with it
        }
      });
    },
  };
}
