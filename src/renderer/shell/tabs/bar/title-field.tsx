import { useEffect, useRef, useState } from "react";
import { TextField } from "../../../ui/text-field";
import { useRenameConversation } from "./rename-conversation";

interface TitleFieldProps {
  conversationId: string;
  title: string;
  /** `isByKey` when the user goes on with the keyboard. */
  onEnd(isByKey: boolean): void;
}

/** Stands in a tab's place while its title is written. A title that could not be saved stays there to be tried again. */
export function TitleField({ conversationId, title, onEnd }: TitleFieldProps) {
  const [text, setText] = useState(title);
  const input = useRef<HTMLInputElement>(null);
  const isOver = useRef(false);
  const rename = useRenameConversation();

  useEffect(() => input.current?.select(), []);

  async function end(isByKey: boolean, isWanted = true) {
    if (isOver.current) return;
    isOver.current = true;
    const wanted = text.trim();
    if (!isWanted || wanted === "" || wanted === title || (await rename(conversationId, wanted))) return onEnd(isByKey);
    isOver.current = false;
  }

  return (
    <TextField
      ref={input}
      aria-label="会话标题"
      maxLength={100}
      value={text}
      onChange={setText}
      onBlur={() => void end(false)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") void end(true);
        if (event.key === "Escape") void end(true, false);
      }}
    />
  );
}
