import { plainTextOf } from "@riziro/shared/plain-text";
import { Check, Copy } from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import { useCopied } from "../code/use-copied";

const writtenHtmlOf = async (text: string) => (await import("../markdown/written-html")).writtenHtmlOf(text);

export function MessageCopyButton({ text, copiesPlainText }: { text: string; copiesPlainText: boolean }) {
  const { isCopied, copy } = useCopied();
  return (
    <IconButton
      size="small"
      label={isCopied ? "已复制" : "复制"}
      icon={isCopied ? <Check /> : <Copy />}
      onClick={() => void (copiesPlainText ? copy(plainTextOf(text)) : copy(text, () => writtenHtmlOf(text)))}
    />
  );
}
