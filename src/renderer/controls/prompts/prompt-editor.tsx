/*
 * Lists the system prompts and edits the selected one, saving while the person types. Creating a
 * prompt, choosing the default and switching the added date and name call the desktop API first
 * and change the stored configuration only afterwards, so a failed call leaves the view as it was.
 * Edits and deletion go through the autosave instead. The parent owns the selection, and the save
 * state and loading failure come from atoms.
 */
import type { SystemPrompt } from "@riziro/shared/messages";
import { withPrompt } from "@riziro/shared/system-prompts";
import { useAtomValue, useStore } from "jotai";
import { Plus } from "lucide-react";
import { useRef, useState, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { IconButton } from "../../ui/icon-button";
import { SavedAsTyped } from "../../ui/saving-keys";
import { ScrollRegion } from "../../ui/scroll-region";
import { StatusNotice } from "../../ui/status-notice";
import { Switch } from "../../ui/switch";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";
import { getPromptAutosave, promptSaveStateAtom } from "../../state/prompts/prompt-autosave";
import { PromptListRow } from "./prompt-list-row";
import {
  promptConfigFailureAtom,
  promptRefreshTriggerAtom,
  storedPromptConfigAtom,
  systemPromptConfigAtom,
} from "../../state/prompts/prompt-state";

interface PromptEditorProps {
  title: string;
  /**
   * The name and content fields take their values from this object; the editor keeps no copy of
   * the text in its own state.
   */
  selected: SystemPrompt;
  onSelect(id: string): void;
  /** At the end of the heading. */
  children?: ReactNode;
}

/** Chat's prompts, and the fields in which the selected one is written. */
export function PromptEditor({ title, selected, onSelect, children }: PromptEditorProps) {
  const store = useStore();
  const autosave = getPromptAutosave(store);
  // Read from this atom, while the actions below write to `storedPromptConfigAtom`; keep the two
  // apart when adding an action.
  const { prompts, defaultPromptId, appendDateTimeAndUserName } = useAtomValue(systemPromptConfigAtom);
  const failure = useAtomValue(promptConfigFailureAtom);
  // The prompt whose deletion awaits an answer. Null keeps the confirmation closed.
  const [doomedId, setDoomedId] = useState<string | null>(null);
  const editor = useRef<HTMLDivElement>(null);
  const nameField = useRef<HTMLInputElement>(null);
  const select = ({ id }: SystemPrompt) => onSelect(id);

  // The prompt is made before anything is shown, so the list and the selection work with the id
  // that the call returned.
  const create = useAction("创建提示词失败，请重试", async () => {
    const prompt = await desktopAPI.createSystemPrompt({ name: "新提示词", content: "" });
    // The new prompt and its selection must be on the page before the focus moves. The fields are
    // mounted anew for each prompt, so without the flush `nameField` would still point to the
    // field of the former one.
    flushSync(() => {
      store.set(storedPromptConfigAtom, (config) => withPrompt(config, prompt));
      select(prompt);
    });
    nameField.current?.focus();
    // Marks the provisional name, so that the first key typed replaces it.
    nameField.current?.select();
  });
  const setDefault = useAction("设置默认提示词失败，请重试", async (id: string) => {
    await desktopAPI.setDefaultPrompt(id);
    // The updater starts from the configuration as it is now, not as it was before the call, so
    // changes made during the wait are kept.
    store.set(storedPromptConfigAtom, (config) => ({ ...config, defaultPromptId: id }));
  });
  // The id is cleared only after the removal succeeds. If it fails, the confirmation stays open
  // and can be tried again.
  const remove = useAction("删除前保存或删除失败，请重试", async (id: string) => {
    await autosave.remove(id);
    setDoomedId(null);
  });
  // The switch shows the stored value, so it moves only when the call has succeeded and is busy
  // until then.
  const setAppending = useAction("设置没能保存", async (isOn: boolean) => {
    await desktopAPI.updateAppendSetting(isOn);
    store.set(storedPromptConfigAtom, (config) => ({ ...config, appendDateTimeAndUserName: isOn }));
  });
  // Locked during a removal too, so that no new edit reaches the autosave for a prompt that is
  // being deleted.
  const isReadOnly = selected.isBuiltin || remove.isBusy;

  return (
    <div ref={editor} className="flex min-h-0 flex-1 flex-col">
      <header className="flex shrink-0 items-center pt-2 pr-2 pl-4">
        <h2 className="flex-1 text-body font-semibold">{title}</h2>
        <IconButton
          label="新建提示词"
          tooltipSide="bottom"
          icon={<Plus />}
          isBusy={create.isBusy}
          onClick={() => create.run()}
        />
        {children}
      </header>
      <SaveState onRetry={() => void autosave.flush().catch(() => {})} />
      {failure !== null && (
        <StatusNotice message={failure} onRetry={() => store.set(promptRefreshTriggerAtom, (count) => count + 1)} />
      )}
      <ScrollRegion className="max-h-50 shrink-0 border-b border-border">
        <ul aria-label="提示词列表" className="flex flex-col gap-px px-2 pb-2">
          {prompts.map((prompt) => (
            <PromptListRow
              key={prompt.id}
              prompt={prompt}
              isSelected={prompt.id === selected.id}
              isDefault={prompt.id === defaultPromptId}
              onSelect={() => select(prompt)}
              onSetDefault={() => setDefault.run(prompt.id)}
              onDelete={() => setDoomedId(prompt.id)}
            />
          ))}
        </ul>
      </ScrollRegion>
      {/* Fields of its own for each prompt: undoing must not bring in the text of another one. */}
      <ScrollRegion
        key={selected.id}
        className={`grid min-h-0 flex-1 grid-rows-[auto_1fr] gap-3 p-4 [&_textarea]:flex-1 [&_textarea]:resize-none ${selected.isBuiltin ? "[&_:is(input,textarea)]:text-muted-foreground" : ""}`}
      >
        <SavedAsTyped value>
          <TextField
            ref={nameField}
            label="名称"
            maxLength={50}
            readOnly={isReadOnly}
            value={selected.name}
            onChange={(name) => autosave.edit(selected.id, { name })}
          />
        </SavedAsTyped>
        <TextArea
          label="内容"
          placeholder="输入系统提示词内容..."
          description={selected.isBuiltin && "内置提示词不可编辑，可以新建一个来写自己的。"}
          readOnly={isReadOnly}
          value={selected.content}
          onChange={(content) => autosave.edit(selected.id, { content })}
        />
      </ScrollRegion>
      <label className="flex shrink-0 items-center justify-between gap-3 border-t border-border px-4 py-3 text-control">
        追加日期时间和用户名
        <Switch checked={appendDateTimeAndUserName} isBusy={setAppending.isBusy} onChange={setAppending.run} />
      </label>
      <Confirmation
        isOpen={doomedId !== null}
        title="删除提示词？"
        description="此操作无法撤销；默认提示词删除后将恢复为内置默认。"
        confirmLabel="确认删除"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => doomedId !== null && remove.run(doomedId)}
        onCancel={() => setDoomedId(null)}
        onClosed={() => {
          // The button that had the focus has gone with its row.
          if (editor.current?.contains(document.activeElement)) return;
          // Focus goes to the element marked as current, so that someone using the keyboard stays
          // in the editor. If there is none, nothing happens.
          editor.current?.querySelector<HTMLElement>("[aria-current=true]")?.focus();
        }}
      />
    </div>
  );
}

/**
 * One text for each state the atom can hold; a new state needs an entry here, as the lookup has no
 * fallback.
 */
const saveTexts = { saved: "已保存", pending: "等待保存", error: "保存失败，草稿已保留" };

/**
 * The paragraph with the status role stays mounted and only its text changes, which lets screen
 * readers announce each new state. The retry button appears beside it, outside the announced text,
 * and only after an error.
 */
function SaveState({ onRetry }: { onRetry(): void }) {
  const state = useAtomValue(promptSaveStateAtom);
  return (
    <div className="flex h-7 shrink-0 items-center justify-between pr-2 pl-4 text-caption">
      <p role="status" className={state === "error" ? "text-danger" : "text-muted-foreground"}>
        {saveTexts[state]}
      </p>
      {state === "error" && (
        <Button kind="quiet" size="small" onClick={onRetry}>
          重试保存
        </Button>
      )}
    </div>
  );
}
