const names = new Intl.Collator("zh-CN", { numeric: true });

/** As people look for them: by their sound, and "项目 2" before "项目 10". */
export const byName = (one: { name: string }, other: { name: string }): number => names.compare(one.name, other.name);
