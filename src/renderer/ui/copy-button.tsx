/*
 * Copies a text on press and, once copyText resolves to true, shows a tick and the copied label
 * for SHOWN_MS.
 */
import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { copyText } from "../lib/copy-text";
import { Button } from "./button";

const SHOWN_MS = 2000;

interface CopyButtonProps {
  text: string;
  label: string;
  copiedLabel: string;
  /** Told when it is in the clipboard. */
  notice: string;
}

export function CopyButton({ text, label, copiedLabel, notice }: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false);
  // A second successful copy meanwhile leaves isCopied true, so the effect does not run again and
  // the time is not prolonged.
  useEffect(() => {
    if (!isCopied) return;
    const end = setTimeout(() => setIsCopied(false), SHOWN_MS);
    return () => clearTimeout(end);
  }, [isCopied]);
  return (
    <Button
      icon={isCopied ? <Check className="text-success" /> : <Copy />}
      onClick={() => void copyText(text, notice).then(setIsCopied)}
    >
      {isCopied ? copiedLabel : label}
    </Button>
  );
}
