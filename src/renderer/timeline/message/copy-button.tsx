import { Check, Copy } from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import { useCopied } from "../code/use-copied";
import { plainTextOf } from "../markdown/plain-text";

export function MessageCopyButton({ text, copiesPlainText }: { text: string; copiesPlainText: boolean }) {
  const { isCopied, copy } = useCopied();
  return (
    <IconButton
      size="small"
      label={isCopied ? "已复制" : "复制"}
      icon={isCopied ? <Check /> : <Copy />}
      onClick={() => void copy(copiesPlainText ? plainTextOf(text) : text)}
    />
  );
}
