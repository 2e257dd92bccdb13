/*
 * Asks for another preset before one that is still in use is disabled or deleted. The request
 * brings the preset, its reference and the report on what uses it; the dialog lists the blockers
 * of that report and offers the replacements in a select. It changes nothing itself: the chosen
 * reference goes to `onConfirm`, and whether the dialog is open or busy is up to its owner. Only
 * the choice is kept here, until the dialog has finished closing.
 */
import type { PresetReferenceBlocker, PresetReferenceReport } from "@riziro/shared/messages";
import { presetIdentity, presetReferenceTo, type AgentPreset, type PresetReference } from "@riziro/shared/presets";
import { useState } from "react";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { Select } from "../../ui/select";
import { scopeWords } from "./editor/form-values";

export interface RebindRequest {
  preset: AgentPreset;
  reference: PresetReference;
  report: PresetReferenceReport;
  /** What the person wanted to do with it. */
  wish: "disable" | "delete";
}

interface RebindDialogProps {
  isOpen: boolean;
  request: RebindRequest | undefined;
  /** Those that can take its place. */
  replacements: readonly AgentPreset[];
  isBusy: boolean;
  onClose(): void;
  onConfirm(replacement: PresetReference): void;
}

/**
 * The count is dropped for a workspace default; three sessions read `3 个会话`.
 */
const reasonWords: Record<PresetReferenceBlocker["reason"], (count: number) => string> = {
  "workspace-default": () => "工作区的默认预设",
  session: (count) => `${count} 个会话`,
  automation: (count) => `${count} 个定时任务`,
};
const wishWords = { disable: "停用", delete: "删除" };

/** A preset that is in use goes only when everything that uses it has another one. */
export function RebindDialog({ isOpen, request, replacements, isBusy, onClose, onConfirm }: RebindDialogProps) {
  // Holds the identity string, not the reference: that is looked up among the options at each
  // render.
  const [chosen, setChosen] = useState<string | null>(null);
  const options = replacements.map((preset) => {
    const reference = presetReferenceTo(preset, request?.reference.workspaceSlug);
    return { value: presetIdentity(reference), label: preset.name, reference, note: scopeWords[reference.presetScope] };
  });
  // Undefined before a choice, and also when the chosen preset has left `replacements`; the
  // confirm button is disabled in both cases.
  const replacement = options.find(({ value }) => value === chosen)?.reference;
  // Without a request the words for disabling stand in, so that the dialog can render before it
  // has ever been asked.
  const wish = wishWords[request?.wish ?? "disable"];
  return (
    <Dialog
      isOpen={isOpen}
      onClose={() => !isBusy && onClose()}
      onClosed={() => setChosen(null)}
      title={`「${request?.preset.name ?? ""}」还在使用中`}
      description={`先为下面这些选择另一个预设，再${wish}它。会话从下一轮消息开始使用新的预设。`}
      actions={
        <>
          <Button disabled={isBusy} onClick={onClose}>
            取消
          </Button>
          <Button
            kind="primary"
            tone={request?.wish === "delete" ? "danger" : "neutral"}
            disabled={!replacement}
            isBusy={isBusy}
            onClick={() => replacement && onConfirm(replacement)}
          >
            改绑并{wish}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <ul aria-label="使用它的地方" className="divide-y divide-border rounded-md border border-border text-control">
          {request?.report.blockers.map(({ workspaceSlug, workspaceName, reason, objectCount }) => (
            <li key={`${workspaceSlug} ${reason}`} className="flex gap-3 px-3 py-2">
              <span className="min-w-0 flex-1 truncate">{workspaceName}</span>
              <span className="shrink-0 text-muted-foreground">{reasonWords[reason](objectCount)}</span>
            </li>
          ))}
        </ul>
        <Select label="替代预设" placeholder="选择替代预设" options={options} value={chosen} onChange={setChosen} />
      </div>
    </Dialog>
  );
}
