/*
 * Shows a channel's models with a search, switches, a manual entry and a button that fetches the
 * list from the provider. The models themselves live in the editor's state: rows and the entry
 * field build a new list from `editor.read()` and hand it to `editor.choose`, and the atom brings
 * the change back into the render. Only the search text, the text being entered and the display
 * order are local state. Sorting comes before filtering, so a search hides rows without changing
 * their order.
 */
import type { ChannelModel } from "@riziro/shared/messages";
import { isOneMillionContextModel } from "@riziro/shared/models";
import { useAtomValue } from "jotai";
import { Plus, RefreshCw, X } from "lucide-react";
import { memo, useCallback, useEffect, useEffectEvent, useState } from "react";
import { sayAloud } from "../../../lib/say-aloud";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { hasAllWords } from "../../../ui/option";
import { ScrollRegion } from "../../../ui/scroll-region";
import { SearchField } from "../../../ui/search-field";
import { SettingGroup } from "../../../ui/setting-group";
import { StatusNotice } from "../../../ui/status-notice";
import { Switch } from "../../../ui/switch";
import { Tooltip } from "../../../ui/tooltip";
import { TextField } from "../../../ui/text-field";
import { addModels } from "../form/form-rules";
import type { ChannelEditor } from "./channel-editor";
import { canListModels } from "./editor-state";
import { TypedField } from "./typed-field";

/** From so many models on, people rather type than scroll. */
const longList = 12;

export const modelFieldId = "channel-model-id";

/** The models of a channel: those that the provider tells, and those that the user adds. */
export function ModelList({ editor }: { editor: ChannelEditor }) {
  const state = useAtomValue(editor.stateAtom);
  const { models, provider } = state.values;
  const { isRunning, result } = state.modelList;
  const [query, setQuery] = useState("");
  const shown = useEnabledFirst(models).filter(({ id, name }) => hasAllWords([id, name].join("\n\n"), query));
  const enabledCount = models.filter(({ enabled }) => enabled).length;
  const countText = `已启用 ${enabledCount} 个，共 ${models.length} 个`;
  // An effect event sees the latest count without being a dependency, so switching a model on or
  // off changes the text but announces nothing.
  const tellCount = useEffectEvent(() => sayAloud(countText));
  const hasFetched = result?.success && models.length > 0;
  // `result` is a dependency so that a new successful answer is announced even when `hasFetched`
  // was true before and stays so.
  useEffect(() => {
    if (hasFetched) tellCount();
  }, [hasFetched, result]);
  const nextStep = result?.hasNoList
    ? "这个地址没有提供模型列表：地址无误的话，请在下方输入要用的模型 ID"
    : "还没有模型：从供应商获取，或手动添加";

  // The list is read when the call happens, not taken from the render, so the callback changes
  // only with the editor and `memo` on the rows can hold. Untouched models are passed on as the
  // same objects for the same reason.
  const changeModel = useCallback(
    (id: string, change: Partial<ChannelModel>) =>
      editor.choose({
        models: editor.read().values.models.map((model) => (model.id === id ? { ...model, ...change } : model)),
      }),
    [editor],
  );
  const removeModel = useCallback(
    (id: string) => editor.choose({ models: editor.read().values.models.filter((model) => model.id !== id) }),
    [editor],
  );

  return (
    <SettingGroup
      title="模型"
      description={models.length > 0 ? countText : nextStep}
      actions={
        <>
          {isRunning && (
            <Button size="small" kind="quiet" onClick={editor.cancelFetch}>
              取消
            </Button>
          )}
          <Button
            size="small"
            icon={<RefreshCw />}
            isBusy={isRunning}
            disabled={!canListModels(state)}
            onClick={() => void editor.fetchModels()}
          >
            获取模型
          </Button>
        </>
      }
    >
      {result && !result.success && <StatusNotice message={result.message} />}
      {models.length >= longList && (
        <div className="px-4 py-3">
          <SearchField label="搜索模型" value={query} onChange={setQuery} />
        </div>
      )}
      {models.length > 0 && (
        <ScrollRegion className="max-h-75 py-1">
          <ul aria-label="模型">
            {shown.map((model) => (
              <ModelRow
                key={model.id}
                model={model}
                provider={provider}
                onChange={changeModel}
                onRemove={removeModel}
              />
            ))}
          </ul>
          {shown.length === 0 && (
            <p role="status" className="px-4 py-3 text-center text-control text-muted-foreground">
              没有找到「{query.trim()}」
            </p>
          )}
        </ScrollRegion>
      )}
      <AddModels editor={editor} />
    </SettingGroup>
  );
}

interface ModelRowProps {
  model: ChannelModel;
  provider: string;
  onChange(id: string, change: Partial<ChannelModel>): void;
  onRemove(id: string): void;
}

/**
 * A model whose source is neither `fetched` nor `builtin-catalog`, or that has none, can be
 * removed here; the others can only be switched off. The context button stands only on enabled
 * models.
 */
const ModelRow = memo(function ModelRow({ model, provider, onChange, onRemove }: ModelRowProps) {
  const { id, name, enabled } = model;
  // A stored choice wins, even `false`; the id decides only while `context1m` is unset. A click
  // stores the opposite of what is shown, so from then on the id no longer matters for this model.
  const hasLongContext = model.context1m ?? isOneMillionContextModel(id, provider);
  return (
    <li className="flex min-h-9 items-center gap-2 px-4 py-1 text-control">
      <span className="min-w-0 flex-1 wrap-anywhere">
        {name}
        {name !== id && <span className="ml-2 text-caption text-muted-foreground">{id}</span>}
      </span>
      {model.source !== "fetched" && model.source !== "builtin-catalog" && (
        <IconButton label={`移除 ${name}`} icon={<X />} size="small" onClick={() => onRemove(id)} />
      )}
      {enabled && (
        <Tooltip
          text={
            hasLongContext
              ? "按 100 万 Token 的上下文使用。供应商不支持时请关掉"
              : "供应商为这个模型提供 100 万 Token 的上下文时，可以打开"
          }
        >
          <button
            type="button"
            aria-label={`${name} 使用 1M 上下文`}
            aria-pressed={hasLongContext}
            onClick={() => onChange(id, { context1m: !hasLongContext })}
            className="h-6 shrink-0 rounded-md border border-border px-1.5 text-caption text-muted-foreground transition-colors hover:bg-hover aria-pressed:border-primary/40 aria-pressed:bg-primary-soft aria-pressed:text-primary"
          >
            1M
          </button>
        </Tooltip>
      )}
      <Switch aria-label={`启用 ${name}`} checked={enabled} onChange={(isOn) => onChange(id, { enabled: isOn })} />
    </li>
  );
});

function AddModels({ editor }: { editor: ChannelEditor }) {
  const [text, setText] = useState("");
  // Runs on leaving the field, on Enter and on the button. The text is cleared after adding, so
  // when two of these follow each other, the second finds a blank text and adds nothing.
  function add() {
    if (text.trim() === "") return;
    editor.choose({ models: addModels(editor.read().values.models, text) });
    setText("");
  }
  return (
    <div className="flex items-center gap-2 px-4 py-3">
      <div className="min-w-0 flex-1">
        <TypedField onLeave={add} onEnter={add}>
          <TextField
            id={modelFieldId}
            aria-label="模型 ID"
            placeholder="手动添加：输入模型 ID"
            value={text}
            onChange={setText}
          />
        </TypedField>
      </div>
      <Button icon={<Plus />} disabled={text.trim() === ""} onClick={add}>
        添加
      </Button>
    </div>
  );
}

/** What is in use stands on top, but a row never moves under the pointer: the order is made anew with other models. */
function useEnabledFirst(models: readonly ChannelModel[]): readonly ChannelModel[] {
  // Only the ids and their sequence make up this key. With a off and b on, the rows stand as b, a;
  // switching a on leaves the key as it was, and so the rows too.
  const ids = models.map(({ id }) => id).join("\n");
  const [order, setOrder] = useState({ ids: "", places: new Map<string, number>() });
  let { places } = order;
  // Setting state during render makes React render again at once, and the keys are equal then, so
  // this does not loop. The new `places` also serves the current pass, because the old map lacks
  // added ids and the sort would calculate with `undefined`.
  if (order.ids !== ids) {
    const sorted = [...models.filter(({ enabled }) => enabled), ...models.filter(({ enabled }) => !enabled)];
    places = new Map(sorted.map(({ id }, place) => [id, place]));
    setOrder({ ids, places });
  }
  // Sorts a copy, since `sort` works in place and would reorder the editor's own array.
  return [...models].sort((one, other) => places.get(one.id)! - places.get(other.id)!);
}
