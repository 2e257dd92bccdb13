interface UserAvatarProps {
  /** The address of a picture, or an emoji. */
  avatar: string;
  size?: number;
  onClick?(): void;
}

export function UserAvatar({ avatar, size = 35, onClick }: UserAvatarProps) {
  const isPicture = avatar.startsWith("data:image") || avatar.startsWith("http");
  const look = {
    className: `flex shrink-0 items-center justify-center overflow-hidden border border-border leading-none ${isPicture ? "" : "bg-foreground/5"}`,
    style: { width: size, height: size, borderRadius: "20%", fontSize: Math.round(size / 2) },
    children: isPicture ? (
      <img src={avatar} alt="用户头像" draggable={false} className="size-full object-cover" />
    ) : (
      avatar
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
