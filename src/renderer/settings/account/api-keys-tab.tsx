/*
 * Manages the keys of an account: lists them, creates and edits them in one shared form, and
 * deletes them after a confirmation. The list comes from useAccountData and passes through
 * readKeys, which checks its shape. Each change goes to the service and then reloads the list
 * whatever the outcome, so the rows follow what the service holds. The text of a new key takes
 * another way, into an atom outside the component, because the list carries only a preview.
 */
import { asText, isRecord } from "@riziro/shared";
import { MODELS_PATH } from "@riziro/shared/account";
import { atom, useAtom, useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { copyText } from "../../lib/copy-text";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { readTypedNumber } from "../../lib/typed-number";
import { useAction } from "../../lib/use-action";
import { accountAtom } from "../../state/account/account";
import { creditsText, toQuota, toQuotaDisplayAmount } from "../../state/account/credits";
import { changeAccount } from "../../state/account/requests";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FormDialog } from "../../ui/form-dialog";
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { StatusNotice } from "../../ui/status-notice";
import { TextField } from "../../ui/text-field";
import { useAccountData } from "./use-account-data";

interface ApiKey {
  id: string;
  name: string;
  /** Its last characters. */
  preview: string;
  /** As the service counts it; null without a limit. */
  quotaLimit: number | null;
  /**
   * Counted in the same unit as the limit, so it has to be converted before it is shown as
   * credits.
   */
  quotaUsed: number;
}

/** A new key is told only once, so it waits here until somebody has it, also while they look elsewhere. */
const madeKeyAtom = atom<{ text: string; accountId: string | undefined } | null>(null);

/** With these keys other programs use the account's models. */
export function ApiKeysTab() {
  const { data, reload } = useAccountData("api-keys");
  // Null keeps the form closed, "new" opens it empty, and a key opens it filled with that key.
  const [edited, setEdited] = useState<ApiKey | "new" | null>(null);
  const [made, setMade] = useAtom(madeKeyAtom);
  // Compared with the account stored beside a new key, so that after a change of account the key
  // of the former one is not shown.
  const { teamAccountId: accountId } = useAtomValue(accountAtom);
  const [leaving, setLeaving] = useState<ApiKey | null>(null);
  const remove = useAction("密钥没能删除", async ({ id }: ApiKey) => {
    // The list is reloaded after a failure too, as the key may be gone although no answer came.
    // Encoding keeps an id with a slash within one part of the path. A rejection skips the next
    // line, which leaves the confirmation open for another try.
    await changeAccount("DELETE", `api-keys/${encodeURIComponent(id)}`).finally(reload);
    setLeaving(null);
  });
  // Undefined while loading and also for an unreadable answer; the view tells them apart by
  // looking at data first.
  const keys = readKeys(data);
  const create = (
    <Button kind="primary" onClick={() => setEdited("new")}>
      新建密钥
    </Button>
  );
  return (
    <div className="flex flex-col gap-4">
      {made && made.accountId === accountId && <MadeKey text={made.text} onDone={() => setMade(null)} />}
      <SettingGroup
        title="API 密钥"
        description="其他程序可以用密钥调用团队的模型，费用从你的积分里扣。"
        actions={keys && keys.length > 0 && create}
      >
        {data === undefined ? (
          <StatusNotice isLoading message="加载中..." />
        ) : !keys ? (
          <StatusNotice message="密钥暂时无法读取" onRetry={reload} />
        ) : keys.length === 0 ? (
          <EmptyState title="还没有密钥" action={create} />
        ) : (
          keys.map((key) => (
            <SettingRow
              key={key.id}
              label={key.name || "未命名"}
              description={`${key.preview} · 已用 ${creditsText(toQuotaDisplayAmount(key.quotaUsed))} · ${quotaText(key)}`}
            >
              <Button aria-label={`编辑 ${key.name}`} onClick={() => setEdited(key)}>
                编辑
              </Button>
              <Button aria-label={`删除 ${key.name}`} tone="danger" onClick={() => setLeaving(key)}>
                删除
              </Button>
            </SettingRow>
          ))
        )}
        {keys && keys.length > 0 && <ModelsAddress />}
      </SettingGroup>
      {edited && (
        <KeyForm
          edited={edited === "new" ? undefined : edited}
          onClose={() => setEdited(null)}
          onSaved={(text) => {
            // Closing the form and keeping the key are separate steps: an edit passes no text and
            // must leave a key that is still waiting untouched.
            setEdited(null);
            if (text) setMade({ text, accountId });
          }}
          onAnswered={reload}
        />
      )}
      <Confirmation
        isOpen={leaving !== null}
        title={`删除密钥「${leaving?.name}」？`}
        description="使用它的程序会立即失去访问权限。删除后无法恢复。"
        confirmLabel="删除密钥"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => leaving && remove.run(leaving)}
        onCancel={() => setLeaving(null)}
      />
    </div>
  );
}

/** Where another program takes its key to. */
function ModelsAddress() {
  const [address, setAddress] = useState("");
  useEffect(() => {
    // An answer that arrives after unmounting is dropped by this flag.
    let isGone = false;
    desktopAPI.auth.getTeamAuth().then(
      (service) => !isGone && service && setAddress(service.baseUrl + MODELS_PATH),
      () => {}, // The keys are of use without it.
    );
    return () => void (isGone = true);
  }, []);
  // Covers the time before the answer as well as a failed or empty one; the row simply stays away.
  if (!address) return null;
  return (
    <SettingRow label="接口地址" description={<span className="wrap-anywhere select-text">{address}</span>}>
      <Button onClick={() => void copyText(address, "地址已复制")}>复制地址</Button>
    </SettingRow>
  );
}

const quotaText = ({ quotaLimit }: ApiKey) =>
  quotaLimit === null ? "不限额度" : `上限 ${creditsText(toQuotaDisplayAmount(quotaLimit))} 积分`;

function readKeys(data: unknown): ApiKey[] | undefined {
  // Undefined stands for an answer that cannot be read and leads to a retry, whereas an empty
  // array leads to the invitation to create a first key.
  if (!isRecord(data) || !Array.isArray(data.keys)) return undefined;
  // An entry without a text id is left out, since editing and deleting build their path from it.
  return data.keys.filter(isRecord).flatMap(({ id, name, preview, quotaLimit, quotaUsed }) =>
    typeof id === "string"
      ? [
          {
            id,
            name: asText(name),
            preview: asText(preview),
            quotaLimit: typeof quotaLimit === "number" ? quotaLimit : null,
            quotaUsed: typeof quotaUsed === "number" ? quotaUsed : 0,
          },
        ]
      : [],
  );
}

/** Null without a limit; undefined for what is no amount: a key without the limit that was meant could cost a lot. */
function readQuota(typed: string): number | null | undefined {
  // Spaces alone count as empty, which means no limit.
  if (!typed.trim()) return null;
  // Where no number can be read, 0 stands in and fails the test below, just as a typed 0 or -5
  // does. A typed 20 passes and is converted to the unit of the service.
  const credits = readTypedNumber(typed) ?? 0;
  return credits > 0 ? toQuota(credits) : undefined;
}

interface KeyFormProps {
  /** Absent for a new one. */
  edited: ApiKey | undefined;
  onClose(): void;
  /** With the text of a new key. */
  onSaved(key?: string): void;
  /** Also when there was no answer: the service may have done it all the same. */
  onAnswered(): void;
}

function KeyForm({ edited, onClose, onSaved, onAnswered }: KeyFormProps) {
  // The form is mounted anew each time it opens, so these first values belong to the key being
  // edited.
  const [name, setName] = useState(edited?.name ?? "");
  // The limit as the field shows it at first. It is kept as text so that an untouched field can be
  // recognised by comparing: then the exact stored limit is sent back, not one converted to
  // credits and back again.
  const before = typeof edited?.quotaLimit === "number" ? String(toQuotaDisplayAmount(edited.quotaLimit)) : "";
  const [quota, setQuota] = useState(before);
  // Who only changes the name changes no limit, not even by rounding.
  const quotaLimit = edited && quota === before ? edited.quotaLimit : readQuota(quota);
  const save = useAction(edited ? "保存失败" : "创建失败", async () => {
    // The submit button is already off in this case; the check also rules out undefined for the
    // request below.
    if (quotaLimit === undefined) return;
    // No limit is sent as an explicit null and not left out, so emptying the field is part of the
    // change.
    const fields = { name: name.trim(), quotaLimit };
    // The reload starts as soon as the request has settled. A rejection still goes on from there,
    // so the success message and onSaved are skipped and the form stays open with its input.
    const { key } = await (
      edited
        ? changeAccount("PATCH", `api-keys/${encodeURIComponent(edited.id)}`, fields)
        : changeAccount("POST", "api-keys", fields)
    ).finally(onAnswered);
    if (edited) toast.success("已保存");
    // Only a creation passes on a key, even if the answer to an edit should contain one.
    onSaved(!edited && typeof key === "string" ? key : undefined);
  });
  return (
    <FormDialog
      isOpen
      size="small"
      title={edited ? "编辑密钥" : "新建密钥"}
      onClose={onClose}
      submitLabel={edited ? "保存" : "创建"}
      canSubmit={name.trim() !== "" && quotaLimit !== undefined}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" autoFocus maxLength={80} value={name} onChange={setName} />
        <TextField
          label="积分上限"
          description="留空表示不限"
          inputMode="decimal"
          value={quota}
          onChange={setQuota}
          error={quotaLimit === undefined ? "请输入大于 0 的数字" : undefined}
        />
      </div>
    </FormDialog>
  );
}

/**
 * Copying leaves the notice in place; it goes only when the reader confirms having the key, since
 * onDone drops the text.
 */
function MadeKey({ text, onDone }: { text: string; onDone(): void }) {
  return (
    <Notice
      tone="success"
      title="密钥已创建，只显示这一次"
      actions={
        <>
          <Button kind="primary" size="small" onClick={() => void copyText(text, "密钥已复制")}>
            复制密钥
          </Button>
          <Button size="small" onClick={onDone}>
            我已保存
          </Button>
        </>
      }
    >
      <code className="select-text">{text}</code>
    </Notice>
  );
}
