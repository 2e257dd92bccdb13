import { statSync } from "node:fs";
import { relative, sep } from "node:path";
import type { DesktopRuntime } from "@riziro/desktop";
import { createJsonDocument, followDamage, type Damage } from "@riziro/storage/files";
import { rootPlaceOf, type ConfigLayout } from "@riziro/storage/root";

interface DamageNoticesPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  layout: Pick<ConfigLayout, "configDir" | "toldDamagePath">;
}

/** One damage mostly comes with others. */
const GATHERING_MS = 1_500;
const MOST_NAMED = 6;

/**
 * Says what is missing and where the damaged file lies, once for each file: stores go on with what they can read, and a
 * person would take an empty list for their own mistake. Returns the end of it.
 */
export function tellPersonOfDamage({ dialogs, layout }: DamageNoticesPorts): () => void {
  const told = createJsonDocument<readonly string[]>({
    path: layout.toldDamagePath,
    initial: () => [],
    parse: (stored) => (Array.isArray(stored) ? stored.map(String) : []),
    isCompact: true,
  });
  let waiting: Damage[] = [];
  let timer: NodeJS.Timeout | undefined;

  const placeAt = (path: string) => rootPlaceOf(relative(layout.configDir, path).split(sep).join("/"));

  function toldBefore(): readonly string[] {
    try {
      return told.read().value;
    } catch {
      return [];
    }
  }

  function show(): void {
    timer = undefined;
    const known = toldBefore();
    const news = waiting.filter((damage) => !known.includes(keyOf(damage)));
    waiting = [];
    if (news.length === 0) return;
    try {
      told.write([...known, ...news.map(keyOf)]);
    } catch (error) {
      console.warn("[数据恢复] 下次启动时会再说一遍:", error); // the same disk may be full
    }
    const named = news.slice(0, MOST_NAMED).map(({ path, loss }) => {
      const label = placeAt(path)?.label ?? "项目数据";
      return `「${label}」${loss}：\n${path}`;
    });
    if (news.length > MOST_NAMED) named.push(`还有 ${news.length - MOST_NAMED} 个文件，见日志。`);
    const title = "有些数据损坏了";
    const text = [...named, "Riziro 用能读到的内容继续工作。损坏的文件都还留在原处，没有删除。"].join("\n\n");
    void dialogs.showMessage({ kind: "warning", title, text }).catch(() => {});
  }

  const end = followDamage((damage) => {
    // What is made anew is no loss.
    if (placeAt(damage.path)?.kind === "remade") return;
    waiting.push(damage);
    timer ??= setTimeout(show, GATHERING_MS).unref();
  });
  return () => {
    end();
    clearTimeout(timer);
  };
}

/** A file that is written anew is another one, and may be damaged again. */
const keyOf = ({ path }: Damage) => `${statSync(path, { throwIfNoEntry: false })?.ino ?? ""}:${path}`;
