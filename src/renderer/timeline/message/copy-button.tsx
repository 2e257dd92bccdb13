/*
 * A button that copies a message, adding an HTML form unless the person typed it. A click first
 * waits for `wholeText` where that is given, then hands the result to `copy`; `isCopied` switches
 * the label and icon.
 */
import { Check, Copy } from "lucide-react";
import { useAction } from "../../lib/use-action";
import { IconButton } from "../../ui/icon-button";
import { useCopied } from "../code/use-copied";

/**
 * Imported on demand, so this button does not load the module until HTML is first needed.
 */
const writtenHtmlOf = async (text: string) => (await import("../markdown/written-html")).writtenHtmlOf(text);

interface MessageCopyButtonProps {
  text: string;
  /** A person's own words are copied as they were typed. */
  isTyped: boolean;
  /** Given where `text` may be only the beginning. */
  wholeText?: () => Promise<string>;
}

export function MessageCopyButton({ text, isTyped, wholeText }: MessageCopyButtonProps) {
  const { isCopied, copy } = useCopied();
  const copyWhole = useAction("没有复制", async () => {
    const whole = wholeText ? await wholeText() : text;
    await (isTyped ? copy(whole) : copy(whole, () => writtenHtmlOf(whole)));
  });
  return (
    <IconButton
      size="small"
      label={isCopied ? "已复制" : "复制"}
      icon={isCopied ? <Check /> : <Copy />}
      isBusy={copyWhole.isBusy && wholeText !== undefined}
      onClick={() => copyWhole.run()}
    />
  );
}
