/** The owner can guard the person's profile with a password. Other devices need it from then on. */
const refused = (code: string, message: string) => Object.assign(new Error(message), { code });

export function createProfileGuard() {
  let guard: { password: string; updatedAt: number } | undefined;
  return {
    /** What is asked about the guard itself, by its operation. */
    operations: (isOwner: boolean): Readonly<Record<string, (password: string | null) => unknown>> => ({
      getProfileAccessState: () => ({ owner: isOwner, configured: guard !== undefined, updatedAt: guard?.updatedAt }),
      setProfileAccessPassword(password) {
        if (!isOwner) throw refused("FORBIDDEN_DOMAIN_OPERATION", "只有所有者可以设置密码");
        guard = password === null ? undefined : { password, updatedAt: Date.now() };
      },
    }),
    assertOpen(isOwner: boolean, profilePassword?: string): void {
      if (isOwner) return;
      if (!guard) throw refused("PROFILE_ACCESS_NOT_CONFIGURED", "所有者还没有设置密码");
      if (!profilePassword) throw refused("PROFILE_ACCESS_REQUIRED", "需要密码");
      if (profilePassword !== guard.password) throw refused("PROFILE_ACCESS_DENIED", "密码不对");
    },
  };
}
