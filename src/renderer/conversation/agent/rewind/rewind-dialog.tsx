/** Says what a rewind is going to do to the conversation and to each file, and afterwards what it has done. */
import type { RewindMode, RewindPlanItem } from "@riziro/shared/messages";
import { draftInWords } from "@riziro/shared/quotes";
import { describeRewind, withRenames } from "@riziro/shared/sessions";
import { useStore } from "jotai";
import { useEffect, useId, useRef, useState, type ReactNode } from "react";
import { sayAloud } from "../../../lib/say-aloud";
import { mentionNameOf } from "../../../state/agents";
import { focusHome } from "../../../state/keys";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Notice } from "../../../ui/notice";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { DoubtfulFiles } from "./doubtful-files";
import { FileOutcomes } from "./file-outcomes";
import { KeptVersions } from "./file-rows";
import { OutsideNotices } from "./outside-notices";
import { chooseMode, confirmRewind, includeFiles } from "./rewind-commands";
import { changesGit, rewindStateOf, shownFilesOf, type Rewinding } from "./rewind-state";

/**
 * Keyed by the intent of the order. The title and description hold until there is a result; the
 * submit label gives way to a narrower one when the files were refused and nothing is to be sent
 * again.
 */
const intents = {
  rewind: { title: "回退", description: "回到更早的位置。确认之前，什么都不会改动。", submit: "回退" },
  "edit-resend": { title: "修改重发", description: "先回到这条消息之前，再发送修改后的内容。", submit: "回退并发送" },
  retry: { title: "重新生成", description: "先撤回这一轮，再把同一条消息重新发送一次。", submit: "回退并重新生成" },
};

/**
 * A resend is not offered the files-only scope, because the message can go out again only after
 * the conversation has been taken back.
 */
const modes: { value: RewindMode; label: string }[] = [
  { value: "both", label: "对话和文件" },
  { value: "conversation", label: "仅对话" },
  { value: "files", label: "仅文件" },
];

/**
 * With five prompts the list shows three and a last line for the other 2; with exactly three there
 * is no last line.
 */
const SHOWN_PROMPTS = 3;

/**
 * One dialog serves the whole course: asking, checking, rewinding and telling the outcome. Which
 * of these it shows follows from work and result in the prop. The commands replace that value in
 * the session's dialog atom, and the only thing kept here is a height.
 */
export default function RewindDialog({ sessionId, rewinding }: { sessionId: string; rewinding: Rewinding }) {
  const store = useStore();
  const main = useRef<HTMLButtonElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const contentId = useId();
  // Undefined until the scope is first changed, then the height of the content in pixels at that
  // moment. It is used as a minimum, so longer content can still grow, and it is dropped once
  // there is a result.
  const [heldHeight, holdHeight] = useState<number>();
  const { order, plan, work, result, error } = rewinding;
  const intent = intents[order.intent];
  const isResend = order.resend !== undefined;
  // Does nothing while work is set. inDialog writes its outcome into the same atom when the step
  // ends, so a dialog closed halfway would open again.
  const close = () => void (work || store.set(rewindStateOf(sessionId).dialog, null));
  // Counts what the result reports, not what the plan intended: if every file ended up kept, a
  // files-only rewind is titled as one that moved no file, and a combined one mentions the
  // conversation alone.
  const hasTouched = result?.items?.some(isTouched);
  const doneTitle =
    plan.mode === "files" ? (hasTouched ? "已回退文件" : "没有文件回退") : `已回退对话${hasTouched ? "和文件" : ""}`;
  // Tells two failures apart. With a file that could not be written, the notice says the
  // conversation was left as it was; otherwise it says the files went back and the conversation
  // did not.
  const hasUnwritten = result?.items?.some(({ reason }) => reason === "write-failed");
  const summary = result && `${describeRewind(plan, result)}。`;
  // Depends on the sentence itself, so rendering again with the same words does not announce them
  // twice.
  useEffect(() => sayAloud(summary ?? ""), [summary]);
  // True when no message is removed, no shown file is touched and Git stays as it is. Ticks count
  // through shownFilesOf, so with all files kept, ticking a doubtful one can enable the main
  // button. After a result this no longer matters, since the button then only closes.
  const changesNothing =
    !plan.conversation?.removedMessageUuids.length && !shownFilesOf(rewinding)?.some(isTouched) && !changesGit(plan);

  // Once there is a result, the scope choice, the conversation section and the draft disappear,
  // while the file section stays and changes from what will happen to what has happened.
  return (
    <Dialog
      isOpen
      onClose={close}
      // The button that opened it has mostly gone with its message.
      onClosed={() => (result || work === "rewinding") && focusHome()}
      title={!result ? intent.title : result.status === "committed" ? doneTitle : "回退未完成"}
      description={summary ?? intent.description}
      onOpenAutoFocus={(event) => {
        // Cancels the default placing of the focus, which would otherwise compete with the next
        // line.
        event.preventDefault();
        main.current?.focus();
      }}
      actions={
        <>
          <p role="status" className="min-w-0 flex-1 self-center text-caption text-muted-foreground">
            {footnoteOf(rewinding)}
          </p>
          {!result && (
            <Button disabled={work !== undefined} onClick={close}>
              取消
            </Button>
          )}
          <Button
            ref={main}
            kind="primary"
            // The focus begins here, and who listens must know what Enter takes back.
            aria-describedby={contentId}
            disabled={!result && changesNothing}
            isBusy={work === "rewinding"}
            onClick={result ? close : () => void confirmRewind(store, sessionId)}
          >
            {result ? "完成" : rewinding.filesRefusal && !isResend ? "仅回退对话" : intent.submit}
          </Button>
        </>
      }
    >
      <div ref={content} style={{ minHeight: result ? undefined : heldHeight }} className="flex flex-col gap-4">
        {error && (
          <Notice tone="danger" title="没有回退">
            {error}
          </Notice>
        )}
        {result && result.status !== "committed" && (
          <Notice tone="danger" title={hasUnwritten ? "有文件没能回退，对话保持不变" : "文件已经回退，对话没能回退"}>
            {result.error}（执行状态：{result.status}）
          </Notice>
        )}
        {rewinding.isRenewed && !result && (
          <Notice tone="warning" title="情况刚刚有了变化，还没有回退">
            下面是重新检查的结果，请再确认一次。
          </Notice>
        )}
        {rewinding.files.length > 0 && !result && (
          <SegmentedChoice
            aria-label="回退范围"
            options={modes.filter(({ value }) => !isResend || value !== "files")}
            value={plan.mode}
            isBusy={work !== undefined}
            onChange={(mode) => {
              // A centred dialog that shrank would take the choice from under the pointer.
              holdHeight(content.current?.offsetHeight);
              // The promise can be dropped, because inDialog turns a failed check into the error
              // shown above. The ticks made so far travel along into the new plan's Rewinding.
              void chooseMode(store, sessionId, mode);
            }}
          />
        )}
        <div id={contentId} className="contents">
          {!result && <ConversationSection {...rewinding} />}
          <OutsideNotices {...rewinding} />
          <KeptVersions
            value={{ sessionId, turnIds: plan.shadowTurns ?? [], ...(result && { recoveryId: result.recoveryId }) }}
          >
            <FilesSection rewinding={rewinding} onInclude={(itemIds) => includeFiles(store, sessionId, itemIds)} />
          </KeptVersions>
          {order.draft !== undefined && !result && (
            <Section title="将保留编辑草稿">
              <p className="max-h-24 overflow-y-auto rounded-md bg-muted px-3 py-2 wrap-anywhere whitespace-pre-wrap select-text">
                {order.draft}
              </p>
            </Section>
          )}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * Items from roots “a” and “b” make a set of two and give true; one root, or no items at all,
 * gives false.
 */
const hasSeveralRoots = (items: readonly RewindPlanItem[]) => new Set(items.map(({ rootId }) => rootId)).size > 1;
/**
 * Whatever is not kept counts, restore and delete alike.
 */
const isTouched = ({ action }: { action: string }) => action !== "keep";

/**
 * The order of the checks matters: running work comes before all else, and a resend is answered
 * before undo is considered, since the message sent again carries the conversation on.
 */
function footnoteOf({ order, plan, work, result }: Rewinding): string {
  if (work) return work === "checking" ? "正在检查…" : "正在回退…";
  if (order.resend !== undefined) return result ? "" : "发送之后不能撤销";
  // Before the rewind this is the plan's forecast, afterwards the result's own answer, and the two
  // may differ.
  const isUndoable = result ? result.undoable : plan.capability.supportsUndo;
  return isUndoable ? "对话继续之前可以撤销" : "这次回退不能撤销";
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  // Several sections stand in one dialog, so each needs an id of its own for its heading.
  const id = useId();
  return (
    // With a label of its own, the name would be all that the dialog's button is described with.
    <section aria-labelledby={id} className="flex flex-col gap-1.5">
      <h3 id={id} className="text-caption font-medium text-muted-foreground">
        {title}
      </h3>
      {children}
    </section>
  );
}

function ConversationSection({ plan: { conversation, prompts } }: Rewinding) {
  const store = useStore();
  // Covers both a plan without a conversation part and one whose list of removed messages is
  // empty.
  if (!conversation?.removedMessageUuids.length)
    return <Section title="对话">保持不变，Agent 仍记得全部对话。</Section>;
  // Messages go but no prompt does, so only replies are taken back and there is nothing to list.
  if (prompts.length === 0) return <Section title="对话">这之后的回复将被撤回，Agent 不再记得它们。</Section>;
  // A prompt that comes out without words is shown as having attachments only, so that no row is
  // blank.
  return (
    <Section title="对话">
      <p>撤回 {prompts.length} 轮对话，Agent 不再记得这些内容：</p>
      <ul className="border-l-2 border-line pl-3 text-muted-foreground">
        {prompts.slice(0, SHOWN_PROMPTS).map((prompt, place) => (
          <li key={place} className="truncate">
            {draftInWords(prompt, (mention) => mentionNameOf(store, mention)) || "（只有附件）"}
          </li>
        ))}
        {prompts.length > SHOWN_PROMPTS && <li>…以及之后的 {prompts.length - SHOWN_PROMPTS} 轮</li>}
      </ul>
    </Section>
  );
}

/** What will be as before, and what will not. */
function stateAfter(items: readonly RewindPlanItem[], isDone: boolean): string {
  // Each item is either going or staying. Five items of which two are kept give 3 and 2, and so
  // the last sentence.
  const going = items.filter(isTouched).length;
  const staying = items.length - going;
  const will = isDone ? "已经" : "会";
  // An empty list would also end up here and speak of 0 files, so the caller leaves the sentence
  // out when there are no items.
  if (staying === 0) return `Agent 改过的 ${going} 个文件${will}全部回到之前的样子。`;
  if (going === 0) return `没有文件${isDone ? "回到" : "会回到"}之前的样子，下面的 ${staying} 个都保持现在的样子。`;
  return `${going} 个文件${will}回到之前的样子，另外 ${staying} 个保持现在的样子。`;
}

/**
 * Looked up by the kind of an open operation without a fallback, so a new kind needs its word
 * here.
 */
const OPERATIONS = { merge: "合并", rebase: "变基", "cherry-pick": "拣选", revert: "还原" };

function FilesSection({ rewinding, onInclude }: { rewinding: Rewinding; onInclude(itemIds: Set<string>): void }) {
  const { order, plan, files, filesRefusal, result, work } = rewinding;
  // Before the rewind these are the planned files with the ticks applied, afterwards those the
  // host reports. Undefined means that files are left out of the rewind; an empty list means that
  // they are part of it but none has to change.
  const items = result ? result.items : shownFilesOf(rewinding);
  // Has to come before the check for missing items: after a refusal, prepare falls back to a
  // conversation-only plan, which would otherwise read as the person's own choice.
  if (filesRefusal) {
    // The reason loses its final full stop, because the sentence around it adds one.
    return (
      <Notice tone="warning" title={result ? "文件没有回退" : "文件无法回退"}>
        {filesRefusal.replace(/。$/, "")}。Agent 对文件做过的改动{result ? "都还在" : "会留在原处"}。
      </Notice>
    );
  }
  if (!items) {
    // The files known from an earlier plan are still listed, each recast as kept and excluded.
    // Going from both to conversation only with four files therefore shows the same four as
    // staying.
    return (
      <Section title="文件">
        <p>保持现在的样子，Agent 做过的改动都留着。</p>
        <FileOutcomes
          items={files.map((file) => ({ ...file, action: "keep", reason: "excluded" }))}
          namesRoot={hasSeveralRoots(files)}
          isDone={result !== undefined}
        />
      </Section>
    );
  }
  // A rename folded into one entry counts once in the sentence above the list, not as a restore
  // and a delete.
  const told = withRenames(items);
  // Once there is a result nothing is left to tick, so former doubtful files join the decided
  // ones.
  const isDoubtful = ({ choice }: RewindPlanItem) => choice !== undefined && !result;
  const decided = told.filter((item) => !isDoubtful(item));
  // Taken from the items before renames are folded, so what is offered for ticking is the plan's
  // own item with its own itemId.
  const doubtful = items.filter(isDoubtful);
  // Worked out over both lists together: with decided files in one root and doubtful ones in
  // another, both lists get the flag although each alone has a single root.
  const namesRoot = hasSeveralRoots(items);
  // The notices are driven by the plan even after the rewind; result mostly changes their tense.
  // Open Git operations are the exception: if the plan has a merge in “/p” and the result still
  // lists “/p”, the notice warns that it was not cancelled, otherwise it says that it was.
  return (
    <Section title="文件">
      {items.length > 0 && <p>{stateAfter(told, result !== undefined)}</p>}
      {decided.length > 0 && <FileOutcomes items={decided} isDone={result !== undefined} namesRoot={namesRoot} />}
      {doubtful.length > 0 && (
        <DoubtfulFiles items={doubtful} isBusy={work !== undefined} namesRoot={namesRoot} onInclude={onInclude} />
      )}
      {items.length === 0 && !plan.unrecordedTurns && !plan.childrenWithFiles && <p>没有需要回退的文件改动。</p>}
      {Boolean(plan.unrecordedTurns) && (
        <Notice
          tone="warning"
          title={`有 ${plan.unrecordedTurns} 轮的文件改动${result ? "没有" : "无法"}${items.length > 0 ? "全部" : ""}回退`}
        >
          当时没能留下{items.length > 0 && "完整的"}记录，
          {items.length > 0 ? "没有列出的" : "Agent 在其中做过的"}改动{result ? "都还在" : "会留在原处"}。
        </Notice>
      )}
      {plan.openOperations?.map(({ root, kind }) =>
        result?.openOperations?.some((open) => open.root === root) ? (
          <Notice key={root} tone="warning" title={`没有完成的 Git ${OPERATIONS[kind]}没能取消`}>
            它是在这些轮次里开始的，现在还开着。提交之前，请先在终端里取消它。
          </Notice>
        ) : (
          <Notice key={root} title={`没有完成的 Git ${OPERATIONS[kind]}${result ? "已经" : "会"}一并取消`}>
            它是在这些轮次里开始的。Git {result ? "已经" : "会"}回到{OPERATIONS[kind]}之前
            {order.resend === undefined && "，撤销回退时再接着来"}。
          </Notice>
        ),
      )}
      {Boolean(plan.stashes?.length) && (
        <Notice title={`${plan.stashes!.length} 份 Git 贮藏（stash）${result ? "已经" : "会"}放回去`}>
          它们是在这些轮次里取出或删除的。
        </Notice>
      )}
      {plan.movedHeads?.map(({ root, head }) => (
        <Notice key={root} tone="warning" title={`Git ${result ? "仍" : "会"}停在 ${head}`}>
          这些轮次里拉取、合并、切换分支或重置过，这不会退回。文件回退以后，由此带来的改动可能在 Git
          里显示为被撤掉，提交之前请先核对。
        </Notice>
      ))}
      {Boolean(plan.commits) && (
        <Notice title={`${plan.commits} 个 Git 提交${result ? "还在" : "会保留"}`}>
          它们是在这些轮次里提交的。文件回退以后，会在 Git 里显示为新的改动。
        </Notice>
      )}
      {Boolean(plan.childrenWithFiles) && (
        <Notice tone="warning" title={`${plan.childrenWithFiles} 个子会话的文件改动会留在原处`}>
          它们是这些轮次派出的。需要时，打开子会话回退它自己的改动。
        </Notice>
      )}
      {plan.splitsTurn && !result && items.length > 0 && (
        <Notice>这个位置在一轮的中途。文件只能整轮回退，所以这一轮更早的改动也包含在内。</Notice>
      )}
    </Section>
  );
}
