import { useAtomValue } from "jotai";
import { formatMessageTime } from "./message-time";
import { modelNamesAtom } from "./model-name";

export function AuthorRow({ model, time }: { model: string | undefined; time: number }) {
  const name = useAtomValue(modelNamesAtom).get(model ?? "") ?? model;
  return (
    <header className="mb-1.5 flex items-baseline gap-2 text-caption text-muted-foreground">
      <span className="message-header-model min-w-0 font-medium wrap-anywhere">{name || "助手"}</span>
      <time className="message-time shrink-0 tabular-nums">{formatMessageTime(time)}</time>
    </header>
  );
}
