/*
 * Shows the routing card of one Skill and lets it be created or edited. `RoutingCard` reads the
 * card and chooses between a failure, an offer to create one and the editor. `CardEditor` lays the
 * edits over the stored card and sends the host a patch of the touched fields. After a change, the
 * new card is shown here first, and then `onChanged` tells the caller.
 */
import type { SkillCard, SkillCardTarget } from "@riziro/shared/messages";
import { TOOL_GROUPS } from "@riziro/shared/product-tools";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { UnsavedEditsGuard } from "../../../controls/unsaved-edits-guard";
import { Button } from "../../../ui/button";
import { Checkbox } from "../../../ui/checkbox";
import { EmptyState } from "../../../ui/empty-state";
import { Notice } from "../../../ui/notice";
import { ScrollRegion } from "../../../ui/scroll-region";
import { StatusNotice } from "../../../ui/status-notice";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { useCapabilityData } from "../../sharing";
import { cardFormOf, cardPatchOf, type CardForm } from "./card-form";

interface RoutingCardProps {
  target: SkillCardTarget;
  isReadOnly: boolean;
  onChanged(): void;
}

/**
 * A global Skill is addressed by its id, one in a workspace by the slugs of both. `write` in the
 * editor makes the same distinction.
 */
const readCard = (target: SkillCardTarget) =>
  target.scope === "global"
    ? desktopAPI.globalSkill.readCard(target.skillId)
    : desktopAPI.readSkillCard(target.workspaceSlug, target.skillSlug);

/** What is only said for information needs nobody's attention. */
const faultsOf = ({ doctor }: SkillCard) => doctor.filter(({ severity }) => severity !== "info");

/** When a Skill is used and what it needs, as its card says. */
export function RoutingCard({ target, isReadOnly, onChanged }: RoutingCardProps) {
  // The same Skill in other words is the same Skill.
  const key = JSON.stringify(target);
  // The target may be a new object at each render, which would make a new `load` and have the card
  // read again. The text of it stays equal, so the function stays the same; parsing gives the
  // target back without depending on the object.
  const load = useCallback(() => readCard(JSON.parse(key) as SkillCardTarget), [key]);
  const { value: card, failure, reload, show } = useCapabilityData("路由卡片", load);

  const create = useAction("创建路由卡片失败", async () => {
    await desktopAPI.resolveSkillCardReminder(target, "create");
    // The answer to the reminder is not used as a card, so the card is read once more before it is
    // shown.
    show(await readCard(target));
    onChanged();
    toast.success("已创建路由卡片");
  });

  // A failure takes the whole place only when there is no card to show. While the first reading is
  // under way, nothing is drawn.
  if (!card) return failure ? <StatusNotice message={failure} onRetry={reload} /> : null;
  // The host answers with an object even for a Skill that has no card, and it may carry findings,
  // which are therefore shown here too.
  if (!card.present) {
    return (
      <>
        <Faults title="这个 Skill 有需要留意的地方" card={card} />
        <EmptyState
          title="这个 Skill 没有路由卡片"
          description="卡片可声明必需的工具、MCP 与能力，也可以限制为手动点名。默认卡不改变现有行为。"
          action={
            !isReadOnly && (
              <Button kind="primary" isBusy={create.isBusy} onClick={() => create.run()}>
                创建路由卡片
              </Button>
            )
          }
        />
      </>
    );
  }
  return (
    <CardEditor
      card={card}
      target={target}
      isReadOnly={isReadOnly}
      onSaved={(saved) => {
        // Shown before the caller hears of it, so the editor rests on the saved card at once and
        // need not wait for another reading.
        show(saved);
        onChanged();
      }}
    />
  );
}

function Faults({ title, card }: { title: string; card: SkillCard }) {
  // Draws nothing when the findings are all mere information.
  const faults = faultsOf(card);
  if (faults.length === 0) return null;
  return (
    <Notice tone="warning" title={title}>
      <ul>
        {faults.map(({ code, field = "", message }) => (
          <li key={code + field}>{message}</li>
        ))}
      </ul>
    </Notice>
  );
}

/**
 * `onSaved` takes the place of `onChanged`, because the parent must also receive the card that the
 * host sent back.
 */
interface CardEditorProps extends Omit<RoutingCardProps, "onChanged"> {
  card: SkillCard;
  onSaved(card: SkillCard): void;
}

function CardEditor({ card, target, isReadOnly, onSaved }: CardEditorProps) {
  // Without a manifest the form starts from an empty card: implicit use is on and the lists are
  // empty.
  const stored = cardFormOf(card.manifest ?? {});
  const example = card.manifest?.interface?.defaultPrompt;
  // Holds the touched fields alone. When the card is read again after a change elsewhere, the
  // other fields take the new values and the typed ones stay.
  const [edits, setEdits] = useState<Partial<CardForm>>({});
  const form = { ...stored, ...edits };
  // Compares contents, so typing something and taking it back leaves nothing to save. The order of
  // keys agrees because `stored` is spread first.
  const isDirty = JSON.stringify(form) !== JSON.stringify(stored);
  const set = (changes: Partial<CardForm>) => setEdits({ ...edits, ...changes });

  async function write(): Promise<void> {
    // Made from the edits and not from the whole form, so that untouched fields are undefined and
    // do not overwrite what the host has. A keywords field that was emptied gives null, which
    // takes the list away; switching implicit use off gives false, and switching it on gives null.
    const patch = cardPatchOf(edits);
    const saved = await (target.scope === "global"
      ? desktopAPI.globalSkill.writeCard(target.skillId, patch)
      : desktopAPI.writeSkillCard(target.workspaceSlug, target.skillSlug, patch));
    // Runs only after the host has stored the patch. If the call fails, the edits are still there
    // to be saved again.
    setEdits({});
    onSaved(saved);
    // Saving can leave the Skill without a card, for which there is a message of its own.
    toast.success(saved.present ? "路由卡片已保存" : "路由卡片已清空（回到只读正文元数据）");
    // Two warnings at most pop up; the full list stands in the notice at the top of the form.
    for (const { message } of faultsOf(saved).slice(0, 2)) toast.warning(message);
  }
  // The button reports failures through this action. The guard below calls `write` itself, turning
  // success into true and letting a failure pass through as a rejection.
  const save = useAction("保存失败", write);

  return (
    <form
      className="flex min-h-0 flex-1 flex-col"
      onSubmit={(event) => {
        // Keeps the browser from sending the form and loading the page anew.
        event.preventDefault();
        save.run();
      }}
    >
      <ScrollRegion className="min-h-0 flex-1 px-6 py-5">
        <fieldset disabled={isReadOnly} className="flex max-w-160 flex-col gap-5">
          <Faults title="这张卡片有需要留意的地方" card={card} />
          {example && <p className="text-control text-muted-foreground select-text">可以这样说：“{example}”</p>}
          <Checkbox
            label="Agent 可以自己选用"
            description="关闭后，只有你在对话里点名时才会使用。"
            checked={form.implicit}
            disabled={isReadOnly}
            onChange={(implicit) => set({ implicit })}
          />
          <RoutingCardFieldRow
            label="触发词"
            hint="消息里出现这些词时，优先考虑这个 Skill。多个词用逗号分开，本身带逗号的词写在英文引号里。"
            isMultiline
            value={form.keywords}
            onChange={(keywords) => set({ keywords })}
          />
          <RoutingCardFieldRow
            label="排除词"
            hint="出现这些词时不推荐它。"
            value={form.excludeKeywords}
            onChange={(excludeKeywords) => set({ excludeKeywords })}
          />
          <fieldset>
            <legend className="mb-1.5 text-control font-medium">需要的能力</legend>
            <div className="grid gap-2 sm:grid-cols-2">
              {TOOL_GROUPS.map(({ id, label }) => (
                <Checkbox
                  key={id}
                  label={label}
                  disabled={isReadOnly}
                  checked={form.toolGroups.includes(id)}
                  onChange={(isNeeded) =>
                    set({
                      toolGroups: isNeeded ? [...form.toolGroups, id] : form.toolGroups.filter((other) => other !== id),
                    })
                  }
                />
              ))}
            </div>
          </fieldset>
          <RoutingCardFieldRow
            label="需要的工具"
            hint="工具名，例如 WebSearch。缺少时不会推荐这个 Skill。"
            value={form.tools}
            onChange={(tools) => set({ tools })}
          />
          <RoutingCardFieldRow
            label="需要的 MCP 服务器"
            value={form.mcpServers}
            onChange={(mcpServers) => set({ mcpServers })}
          />
          <RoutingCardFieldRow
            label="需要的命令行程序"
            hint="脚本要用到的程序，例如 python3。"
            value={form.commands}
            onChange={(commands) => set({ commands })}
          />
        </fieldset>
      </ScrollRegion>
      {!isReadOnly && (
        <footer className="flex shrink-0 justify-end gap-2 border-t border-border px-4 py-2.5">
          <Button disabled={!isDirty || save.isBusy} onClick={() => setEdits({})}>
            还原
          </Button>
          <Button kind="primary" type="submit" disabled={!isDirty} isBusy={save.isBusy}>
            保存卡片
          </Button>
        </footer>
      )}
      <UnsavedEditsGuard
        isDirty={isDirty}
        isSaving={save.isBusy}
        save={() => write().then(() => true)}
        discard={() => setEdits({})}
      />
    </form>
  );
}

interface RoutingCardFieldRowProps {
  label: string;
  hint?: string;
  value: string;
  onChange(value: string): void;
  isMultiline?: boolean;
}

function RoutingCardFieldRow({ label, hint, isMultiline, ...field }: RoutingCardFieldRowProps) {
  const Control = isMultiline ? TextArea : TextField;
  // `minHeight` is added just for the field of several lines, where `Control` is a `TextArea`.
  return <Control label={label} description={hint} {...field} {...(isMultiline && { minHeight: 72 })} />;
}
