import { useAtomValue } from "jotai";
import { memo } from "react";
import { knownModelsAtom } from "../../state/channels/channel-list";
import { ProviderLogo } from "../../controls/channels/provider-logo";
import { userAvatarAtom, userProfileAtom } from "../../state/user-profile/user-profile";
import { UserAvatar } from "../../ui/user-avatar";
import { formatMessageTime } from "./message-time";

/** Who has replied, and when. */
export const MessageAuthorRow = memo(function MessageAuthorRow({ model, time }: { model?: string; time?: number }) {
  const known = useAtomValue(knownModelsAtom).get(model ?? "");
  return (
    <header className="mb-2.5 flex items-center gap-2.5">
      <ProviderLogo provider={known?.provider ?? ""} isLarge />
      <div className="flex min-w-0 flex-col">
        <span className="message-header-model truncate text-control font-medium">{known?.name || model || "助手"}</span>
        <time className="message-time -mt-0.5 text-caption text-muted-foreground tabular-nums">
          {time !== undefined && formatMessageTime(time)}
        </time>
      </div>
    </header>
  );
});

/** Only for people who have said how they want to appear: for all others it would be the same word over each question. */
export const UserAuthorRow = memo(function UserAuthorRow() {
  const { userName } = useAtomValue(userProfileAtom);
  const avatar = useAtomValue(userAvatarAtom);
  if (!avatar) return null;
  return (
    <header className="mb-1.5 flex max-w-full items-center gap-2.5 group-data-[side=right]/message:flex-row-reverse">
      <UserAvatar avatar={avatar} />
      <span className="min-w-0 truncate text-control font-medium">{userName}</span>
    </header>
  );
});
