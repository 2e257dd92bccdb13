/*
 * Shows what the memory files say beside the quick fields, and opens those files for editing. Each
 * candidate is read with readFreeText, which leaves out the values of the quick fields. Files that
 * have something left become buttons that open them; if none has, a hint with a single button
 * takes their place. Nothing is written here.
 */
import { useSetAtom } from "jotai";
import { Button } from "../../ui/button";
import { openMemoryFilesAtom } from "../memory";
import { readFreeText } from "./documents/markdown-section";
import { ProfileCard } from "./profile-card";
import type { ProfileContents } from "./profile-data";
import { quickFields } from "./quick-fields";

/**
 * A path serves three times: as the key into contents, as the React key and as the argument of
 * openFile.
 */
const candidates = [
  { path: "user-profile.md", label: "用户背景" },
  { path: "preferences.md", label: "工作方式" },
] as const;
/**
 * Compared with the headings as exact text. If a label changes while a document keeps the old
 * heading, the value below that heading shows up here as free text.
 */
const fieldTitles = quickFields.map(({ label }) => label);

export function ProfileBackgroundCard({ contents }: { contents: ProfileContents }) {
  const openFile = useSetAtom(openMemoryFilesAtom);
  // A file with headings but no text of its own still counts; its headings then stand in for the
  // text.
  const files = candidates
    .map((file) => ({ ...file, ...readFreeText(contents[file.path], fieldTitles) }))
    .filter(({ text, sections }) => text || sections.length > 0);
  return (
    <ProfileCard
      title="你手写过的背景"
      description="这里显示在「管理记忆文件」里补充过的段落；上面的基础信息不会重复出现。"
      action={files.length > 0 && <Button onClick={() => openFile("user-profile.md")}>去补充</Button>}
    >
      {files.length > 0 ? (
        <div className="flex flex-col gap-1 px-2 pb-2">
          {files.map(({ path, label, text, sections }) => (
            <button
              key={path}
              type="button"
              aria-label={`打开${label}文件`}
              onClick={() => openFile(path)}
              className="flex flex-col items-start gap-1 rounded-md px-3 py-2.5 text-start hover:bg-hover"
            >
              <span className="text-control font-medium">{label}</span>
              <span className="line-clamp-2 wrap-anywhere text-muted-foreground">
                {text || sections.map((title) => `· ${title}`).join("  ")}
              </span>
              {text && sections.length > 0 && (
                <span className="flex flex-wrap gap-1.5">
                  {sections.map((title, place) => (
                    <span key={place} className="rounded-sm bg-muted px-1.5 text-caption wrap-anywhere">
                      {title}
                    </span>
                  ))}
                </span>
              )}
            </button>
          ))}
        </div>
      ) : (
        <div className="flex flex-col items-start gap-3 px-5 pb-5">
          <p className="text-muted-foreground">
            <span className="block text-foreground">还没有其他补充</span>
            想写更详细的背景、项目惯例或团队约定，可以在原始记忆文件里自由记录。
          </p>
          <Button onClick={() => openFile("user-profile.md")}>打开记忆文件</Button>
        </div>
      )}
    </ProfileCard>
  );
}
