/*
 * Draws the line above a message that says who speaks and when. Two memoized components each
 * gather a picture and a name from jotai atoms, one by the model's id and one from the user's
 * profile, and hand them to one shared layout. The layout is not told its side: it mirrors itself
 * by the `data-side` of the `group/message` element around it.
 */
import { useAtomValue } from "jotai";
import { memo, type ReactNode } from "react";
import { knownModelsAtom } from "../../state/channels/channel-list";
import { ProviderLogo } from "../../controls/channels/provider-logo";
import { userAvatarAtom, userProfileAtom } from "../../state/user-profile";
import { UserAvatar } from "../../ui/user-avatar";
import { formatMessageTime } from "./message-time";

interface AuthorRowProps {
  picture: ReactNode;
  name: string;
  /** How skins know the name. */
  className?: string;
  /**
   * In milliseconds, as `Date` takes it. When undefined, the `<time>` element stays but is empty;
   * 0 would still be formatted.
   */
  time?: number | undefined;
}

function AuthorRow({ picture, name, className = "", time }: AuthorRowProps) {
  return (
    <header className="mb-2.5 flex max-w-full items-center gap-2.5 group-data-[side=right]/message:flex-row-reverse">
      {picture}
      <div className="flex min-w-0 flex-col group-data-[side=right]/message:items-end">
        <span className={`max-w-full truncate text-control font-medium ${className}`}>{name}</span>
        <time className="message-time -mt-0.5 text-caption text-muted-foreground tabular-nums">
          {time !== undefined && formatMessageTime(time)}
        </time>
      </div>
    </header>
  );
}

/** Who has replied, and when. */
export const MessageAuthorRow = memo(function MessageAuthorRow({ model, time }: { model?: string; time?: number }) {
  // With an id that the map does not hold, the name falls back to the id itself, and without an id
  // to the fixed label.
  const known = useAtomValue(knownModelsAtom).get(model ?? "");
  const picture = <ProviderLogo provider={known?.provider ?? ""} isLarge />;
  return (
    <AuthorRow picture={picture} name={known?.name || model || "助手"} className="message-header-model" time={time} />
  );
});

/** Over what the person has written. */
export const UserAuthorRow = memo(function UserAuthorRow({ time }: { time: number | undefined }) {
  // The fallback below uses `||`, so an empty name gets it as well as a missing one.
  const { userName } = useAtomValue(userProfileAtom);
  const picture = <UserAvatar avatar={useAtomValue(userAvatarAtom)} />;
  return <AuthorRow picture={picture} name={userName || "用户"} time={time} />;
});
