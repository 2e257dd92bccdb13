/*
 * Draws a rounded square that holds a picture, a short text or a figure. It becomes a button when
 * a click handler is given, and a plain span otherwise.
 */
import { UserRound } from "lucide-react";
import { useState } from "react";

interface UserAvatarProps {
  /** The address of a picture, an emoji or a letter. Without one that can be shown a figure stands for the person. */
  avatar: string;
  size?: number;
  onClick?(): void;
}

export function UserAvatar({ avatar, size = 35, onClick }: UserAvatarProps) {
  // Holds the address that failed to load rather than a flag, so a different `avatar` gets its own
  // try without a reset.
  const [unshown, setUnshown] = useState<string>();
  const isAddress = avatar.startsWith("data:image") || avatar.startsWith("http");
  const isPicture = isAddress && avatar !== unshown;
  // Shared by the span and the button below. The text has half the size: 35 gives 17.5, rounded to
  // 18 px.
  const look = {
    className: `flex shrink-0 items-center justify-center overflow-hidden border border-border leading-none ${isPicture ? "" : "bg-foreground/5"}`,
    style: { width: size, height: size, borderRadius: "20%", fontSize: Math.round(size / 2) },
    children: isPicture ? (
      <img
        src={avatar}
        alt="用户头像"
        draggable={false}
        onError={() => setUnshown(avatar)}
        className="size-full object-cover"
      />
    ) : (
      (!isAddress && avatar) || <UserRound aria-hidden className="size-1/2 text-muted-foreground" />
    ),
  };
  if (!onClick) return <span {...look} />;
  return (
    <button
      type="button"
      aria-label="用户头像"
      onClick={() => onClick()}
      {...look}
      className={`${look.className} cursor-pointer transition-opacity hover:opacity-80`}
    />
  );
}
