/*
 * Lets someone write feedback and sends it to the host. The text lives in an atom outside the
 * component, while the phase of sending is local and decides what is drawn: success replaces the
 * form with thanks, the other phases show the form. Submitting trims the text, sends it, and
 * empties the draft only once the host has accepted it.
 */
import type { Feedback, FeedbackCategory } from "@riziro/shared/messages";
import { atom, useAtom } from "jotai";
import { CircleCheck, Info, Send } from "lucide-react";
import { useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import type { Option } from "../../ui/option";
import { Select } from "../../ui/select";
import { SettingGroup } from "../../ui/setting-group";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";

/**
 * Limits the field and is the second number of its counter. The counter takes the text as typed,
 * with the spaces that are trimmed before sending.
 */
const LONGEST_CONTENT = 5000;
const LONGEST_CONTACT = 200;

const categories: readonly Option<FeedbackCategory>[] = [
  { value: "general", label: "一般意见" },
  { value: "bug", label: "遇到问题" },
  { value: "suggestion", label: "功能建议" },
  { value: "experience", label: "使用体验" },
];

/**
 * Required makes sure that each field has a string from the start, so the inputs can show the
 * draft without a fallback. The same object resets the draft after sending.
 */
const empty: Required<Feedback> = { content: "", contact: "", category: "general" };
/** The draft outlives the settings: somebody may look something up while writing. */
const draftAtom = atom(empty);

/** A word to those who make Riziro. */
export function FeedbackForm() {
  const [draft, setDraft] = useAtom(draftAtom);
  // From success the button leads back to idle, where the form appears again with the emptied
  // draft. From error the next submit goes straight to submitting.
  const [phase, setPhase] = useState<"idle" | "submitting" | "success" | "error">("idle");
  const [message, setMessage] = useState("");
  // Set before the first await, so a second submit in the same moment returns although the
  // disabled fields have not been rendered yet.
  const isRunning = useRef(false);
  // Text of nothing but spaces and line breaks becomes an empty string, which disables the button
  // and makes submit return.
  const content = draft.content.trim();
  const contact = draft.contact.trim();
  const isSubmitting = phase === "submitting";
  // Merges into the latest draft, so a change to one field keeps the other two.
  const change = (part: Partial<Feedback>) => setDraft((before) => ({ ...before, ...part }));

  async function submit() {
    if (!content || isRunning.current) return;
    isRunning.current = true;
    setPhase("submitting");
    setMessage("");
    try {
      // An empty contact spreads to nothing: the message then has no contact key at all, instead
      // of one with an empty string.
      await desktopAPI.sendFeedback({ content, category: draft.category, ...(contact && { contact }) });
      // Stands after the await, so a failed attempt never gets here and the draft is kept, as the
      // error notice tells the person.
      setDraft(empty);
      setPhase("success");
    } catch (error) {
      // The notice is drawn only for a message that is not empty, hence the fallback text.
      setMessage(failureText(error) || "提交失败，请稍后重试");
      setPhase("error");
    } finally {
      isRunning.current = false;
    }
  }

  return (
    <div className="flex flex-col gap-2">
      <SettingGroup title="意见反馈" description="告诉我们你的想法、建议或遇到的问题。每一条反馈我们都会认真阅读。">
        {phase === "success" ? (
          <div role="status" className="flex flex-col items-center gap-3 px-4 py-8 text-center">
            <CircleCheck aria-hidden className="size-10 text-success" />
            <div>
              <p className="text-body font-semibold">感谢你的反馈！</p>
              <p className="mt-1 text-control text-muted-foreground">我们已收到你的意见，会尽快处理。</p>
            </div>
            <Button onClick={() => setPhase("idle")}>继续提交</Button>
          </div>
        ) : (
          <form
            aria-busy={isSubmitting}
            className="flex flex-col gap-4 p-4"
            onSubmit={(event) => {
              // Without this the browser would submit the form itself and load the page anew.
              event.preventDefault();
              void submit();
            }}
          >
            {phase === "error" && message && <Notice tone="danger">{message} 输入内容已保留，可重试提交。</Notice>}
            <TextArea
              label="意见内容 "
              labelMark={<span className="text-danger">*</span>}
              required
              rows={5}
              maxLength={LONGEST_CONTENT}
              placeholder="请详细描述你的想法、建议或遇到的问题..."
              disabled={isSubmitting}
              value={draft.content}
              onChange={(value) => change({ content: value })}
              description={
                <span aria-live="polite" className="block text-end tabular-nums">
                  {draft.content.length}/{LONGEST_CONTENT}
                </span>
              }
            />
            <Select
              label="分类"
              options={categories}
              disabled={isSubmitting}
              value={draft.category}
              onChange={(category) => change({ category })}
            />
            <TextField
              label="联系方式 "
              labelMark={<span className="font-normal text-muted-foreground">（选填）</span>}
              maxLength={LONGEST_CONTACT}
              placeholder="邮箱或微信号，方便我们联系你"
              disabled={isSubmitting}
              value={draft.contact}
              onChange={(value) => change({ contact: value })}
            />
            <div className="flex justify-end">
              <Button type="submit" kind="primary" icon={<Send />} isBusy={isSubmitting} disabled={!content}>
                {isSubmitting ? "提交中..." : "提交反馈"}
              </Button>
            </div>
          </form>
        )}
      </SettingGroup>
      <p className="flex items-start gap-1.5 px-1 text-caption text-muted-foreground">
        <Info aria-hidden className="mt-0.5 size-3.5 shrink-0" />
        <span>
          你的意见将发送到 Riziro
          服务端。提交内容请勿包含敏感信息（如密码、密钥等）。只发送上面填写的内容，以及它来自“关于”页面；不附带对话、文件或日志。
        </span>
      </p>
    </div>
  );
}
