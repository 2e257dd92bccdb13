/*
 * Offers one kind of cleanup in a setting row, lists in a confirmation what would go, and
 * afterwards puts the outcome in the place of the description. The caller gives the parts and the
 * function that cleans; the row itself keeps only whether it is asking and the last result. A
 * click opens the question and its confirm button runs the action. When that ends, well or not,
 * the question closes and the caller is told.
 */
import { sizeText } from "@riziro/shared";
import type { StorageCleanupResult } from "@riziro/shared/messages";
import { useState, type ReactNode } from "react";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { SettingRow } from "../../../ui/setting-row";

/** A part of what would go. */
interface CleanupPart {
  label: string;
  bytes: number;
  /** How many of what. */
  amount: string;
}

interface CleanupRowProps {
  label: string;
  /** What it is, and what a person loses with it. */
  about: string;
  /** Said when there is nothing to clean. */
  nothing: string;
  parts: readonly CleanupPart[];
  clean(): Promise<StorageCleanupResult>;
  onCleaned(): void;
}

/** Shows what would go before it asks, and asks before anything does. */
export function CleanupRow({ label, about, nothing, parts, clean, onCleaned }: CleanupRowProps) {
  const [isAsking, setIsAsking] = useState(false);
  const [result, setResult] = useState<StorageCleanupResult | null>(null);
  const { run, isBusy } = useAction(`${label}没能清理`, async () => {
    // The former outcome goes first, so that a run that fails does not leave it standing as its
    // own.
    setResult(null);
    try {
      setResult(await clean());
    } finally {
      // A failed run comes here too: some of the data may be gone by then, so the caller hears of
      // it either way.
      setIsAsking(false);
      onCleaned();
    }
  });
  // A part with 0 bytes stays if its amount has text, such as "3 项". With 0 bytes and an empty
  // amount it drops out.
  const found = parts.filter(({ bytes, amount }) => bytes > 0 || amount);
  const bytes = found.reduce((sum, part) => sum + part.bytes, 0);
  let state: ReactNode = found.length > 0 ? `${about}可以释放 ${sizeText(bytes)}。` : nothing;
  // A result takes the place of the sizes until the next run clears it.
  if (result) state = <CleanupOutcome {...result} />;
  return (
    <SettingRow label={label} description={state}>
      <Button disabled={found.length === 0} isBusy={isBusy} onClick={() => setIsAsking(true)}>
        清理…
      </Button>
      <Confirmation
        isOpen={isAsking}
        title={`清理${label}？`}
        description={
          <>
            <p>{about}删除后不能恢复。</p>
            <ul className="mt-3 flex flex-col gap-1.5 text-foreground">
              {found.map((part) => (
                <li key={part.label} className="flex gap-3 text-control">
                  <span className="min-w-0 flex-1">{part.label}</span>
                  <span className="text-muted-foreground tabular-nums">{part.amount}</span>
                  <span className="w-20 text-end tabular-nums">{sizeText(part.bytes)}</span>
                </li>
              ))}
            </ul>
          </>
        }
        confirmLabel={`删除 ${sizeText(bytes)}`}
        tone="danger"
        isBusy={isBusy}
        onConfirm={run}
        onCancel={() => setIsAsking(false)}
      />
    </SettingRow>
  );
}

/**
 * The count picks the sentence, not the bytes: 2 deleted items with 0 bytes freed still count as
 * deleted. Errors follow in both cases, so a cleanup that was done in part shows both.
 */
function CleanupOutcome({ freedBytes, deletedCount, errors }: StorageCleanupResult) {
  return (
    <span role="status">
      {deletedCount > 0 ? `已释放 ${sizeText(freedBytes)}，删除了 ${deletedCount} 项。` : "没有删除任何东西。"}
      {errors.map((error) => (
        <span key={error} className="mt-1.5 block text-danger">
          {error}
        </span>
      ))}
    </span>
  );
}
