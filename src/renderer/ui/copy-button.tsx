import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";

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
  useEffect(() => {
    if (!isCopied) return;
    const end = setTimeout(() => setIsCopied(false), SHOWN_MS);
    return () => clearTimeout(end);
  }, [isCopied]);
  const copy = useAction("复制失败", async () => {
    await navigator.clipboard.writeText(text);
    setIsCopied(true);
    toast.success(notice);
  });
  return (
    <Button icon={isCopied ? <Check className="text-success" /> : <Copy />} onClick={() => copy.run()}>
      {isCopied ? copiedLabel : label}
    </Button>
  );
}
