/*
 * Shows the head of the profile page: avatar, editable name, one line of summary, a row of facts
 * and a meter of how much has been filled in. The avatar, the name and the place of storage are
 * read from atoms, while the counts, the date and the summary come in as props. Edits of name and
 * avatar go through the same update atom as two separate actions, so each picker is busy with its
 * own save and the facts row reports either.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { dateText } from "../../lib/date-text";
import { useAction } from "../../lib/use-action";
import { isOnRemoteCoreAtom } from "../../state";
import { updateUserProfileAtom, userAvatarAtom, userProfileAtom } from "../../state/user-profile";
import { Progress } from "../../ui/progress";
import { Spinner } from "../../ui/spinner";
import { AvatarPicker } from "../../controls/profile/avatar-picker";
import { ProfileNameEditor } from "./name-editor";

interface ProfileIdentityCardProps {
  summaryLine: string;
  filledCount: number;
  totalCount: number;
  updatedAt: number | null;
  inferredCount: number;
}

/**
 * Made once when the module loads, so rendering the card doesn't build the formatter again.
 */
const dateFormat = dateText({ dateStyle: "medium" });

/**
 * `count` gathers what isn't taken out by name, here `filledCount` and `totalCount`, and goes to
 * the meter unchanged.
 */
export function ProfileIdentityCard({ summaryLine, updatedAt, inferredCount, ...count }: ProfileIdentityCardProps) {
  const { userName } = useAtomValue(userProfileAtom);
  const avatar = useAtomValue(userAvatarAtom);
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  const update = useSetAtom(updateUserProfileAtom);
  // The update carries the changed field alone, so saving a name sends no avatar along, and the
  // other way round.
  const saveName = useAction("名字没有保存", async (userName: string) => void (await update({ userName })));
  const saveAvatar = useAction("头像没有保存", async (avatar: string) => void (await update({ avatar })));
  // A fact that doesn't apply is `false` and is filtered out before joining, so no stray dot is
  // left. With `updatedAt` null and 2 inferences on this machine the row reads "仅保存在本机 · 含 2
  // 项本地推断".
  const facts = [
    isOnCore ? "保存在 Core" : "仅保存在本机",
    updatedAt !== null && `更新于 ${dateFormat(updatedAt)}`,
    inferredCount > 0 && `含 ${inferredCount} 项本地推断`,
  ];
  return (
    <section aria-label="个人身份" className="rounded-lg border border-border bg-card">
      <div className="flex flex-wrap items-center gap-5 p-5">
        <AvatarPicker avatar={avatar} isSaving={saveAvatar.isBusy} onSave={saveAvatar.run} />
        <div className="min-w-0 flex-1 basis-60">
          <p className="text-caption text-muted-foreground">PROFILE · 个人画像</p>
          <ProfileNameEditor name={userName} isSaving={saveName.isBusy} onSave={saveName.run} />
          <p className="mt-0.5 wrap-anywhere">{summaryLine || "一份写给所有工作区 Agent 的简短自我介绍。"}</p>
          <p className="mt-1.5 flex flex-wrap items-center gap-x-2 text-caption text-muted-foreground">
            {facts.filter(Boolean).join(" · ")}
            {(saveName.isBusy || saveAvatar.isBusy) && (
              <span role="status" className="flex items-center gap-1 *:size-3">
                <Spinner />
                保存中…
              </span>
            )}
          </p>
        </div>
      </div>
      <CompletenessMeter {...count} />
    </section>
  );
}

function CompletenessMeter({ filledCount, totalCount }: { filledCount: number; totalCount: number }) {
  // Zero is tested first, so a total of 0 also gets the opening hint and not the one for a
  // complete profile. Of 6 fields, 0, 3 and 6 filled give the three hints in turn.
  const hint =
    filledCount === 0
      ? "填几项常用信息，Agent 就能少问你几次"
      : filledCount < totalCount
        ? "再补几项，画像会更完整"
        : "基础信息已齐全";
  // The bar takes a fraction: 3 of 6 gives 0.5. A total of 0 is caught, as 0 / 0 would be NaN.
  return (
    <div className="flex flex-col gap-2 border-t border-border px-5 py-3.5">
      <p className="flex justify-between text-caption">
        资料完整度
        <span className="text-muted-foreground tabular-nums">
          {filledCount} / {totalCount}
        </span>
      </p>
      <Progress
        label={`已填写 ${filledCount} 项，共 ${totalCount} 项`}
        value={totalCount === 0 ? 0 : filledCount / totalCount}
      />
      <p className="text-caption text-muted-foreground">{hint}</p>
    </div>
  );
}
