interface UserAvatarProps {
  /** The address of a picture, or an emoji. */
  avatar: string;
  size?: number;
  onClick?(): void;
}

export function UserAvatar({ avatar, size = 35, onClick }: UserAvatarProps) {
  const isPicture = avatar.startsWith("data:image") || avatar.startsWith("http");
  const face = (
    <span
      className="flex shrink-0 items-center justify-center overflow-hidden border border-border bg-foreground/5 leading-none"
      style={{ width: size, height: size, borderRadius: "20%", fontSize: Math.round(size / 2) }}
    >
      {isPicture ? <img src={avatar} alt="用户头像" draggable={false} className="size-full object-cover" /> : avatar}
    </span>
  );
  if (!onClick) return face;
  return (
    <button
      type="button"
      aria-label="更换头像"
      onClick={onClick}
      className="cursor-pointer rounded-md transition-opacity hover:opacity-80"
    >
      {face}
    </button>
  );
}
