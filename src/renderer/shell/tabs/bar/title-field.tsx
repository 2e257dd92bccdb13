import { useEffect, useRef, useState } from "react";
import { TextField } from "../../../ui/text-field";

interface TitleFieldProps {
  label?: string;
  title: string;
  /** Answers whether the title was taken. */
  save(title: string): Promise<boolean>;
  /** `isByKey` when the user goes on with the keyboard. */
  onEnd(isByKey: boolean): void;
}

/**
 * Stands in the place of a tab or row while its title is written. A title that could not be saved stays there to be
 * tried again.
 */
export function TitleField({ label = "会话标题", title, save, onEnd }: TitleFieldProps) {
  const [text, setText] = useState(title);
  const input = useRef<HTMLInputElement>(null);
  const isOver = useRef(false);
  /** A young session gets other titles by itself meanwhile: who has written nothing wants none of the old ones back. */
  const former = useRef(title);
  const [cameFrom] = useState(() => document.activeElement);

  useEffect(() => input.current?.select(), []);

  async function end(isByKey: boolean, isWanted = true) {
    if (isOver.current) return;
    isOver.current = true;
    const wanted = text.trim();
    if (!isWanted || wanted === "" || wanted === former.current || (await save(wanted))) return leave(isByKey);
    isOver.current = false;
  }

  /** Whoever pressed the shortcut elsewhere, while writing a message for example, goes on there. */
  function leave(isByKey: boolean): void {
    const goesBack = isByKey && cameFrom?.isConnected === true && cameFrom !== document.body;
    if (goesBack) (cameFrom as HTMLElement).focus();
    onEnd(isByKey && !goesBack);
  }

  return (
    <TextField
      ref={input}
      aria-label={label}
      maxLength={100}
      value={text}
      onChange={setText}
      onBlur={() => void end(false)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault(); // it would still write into the field that gets the focus
        void end(true, event.key === "Enter");
      }}
    />
  );
}
