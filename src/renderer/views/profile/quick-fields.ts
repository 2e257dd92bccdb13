/*
 * Describes the short questions of the profile, and through `label` and `file` also where each
 * answer is stored. The card draws its rows in this order, and the page counts these entries for
 * its completeness.
 */
import { Briefcase, GraduationCap, MapPin, MessageSquareText, Target, Wrench, type LucideIcon } from "lucide-react";

export interface QuickField {
  key: string;
  label: string;
  placeholder: string;
  icon: LucideIcon;
  /** The value stands below a heading of the field's label in this file. */
  file: "user-profile.md" | "preferences.md";
}

export const MOST_CHARACTERS = 120;

/**
 * Keys must differ, since the values are kept in a map by key. Changing a `label` also changes the
 * heading that is looked up, so answers below the old heading would no longer be found.
 */
export const quickFields: readonly QuickField[] = [
  {
    key: "role",
    label: "职业与角色",
    placeholder: "例如：产品经理，负责移动端",
    icon: Briefcase,
    file: "user-profile.md",
  },
  { key: "location", label: "所在地", placeholder: "例如：上海", icon: MapPin, file: "user-profile.md" },
  {
    key: "expertise",
    label: "专业背景",
    placeholder: "例如：熟悉数据分析，会一点 Python",
    icon: GraduationCap,
    file: "user-profile.md",
  },
  { key: "focus", label: "当前重点", placeholder: "例如：准备年底的新品发布", icon: Target, file: "user-profile.md" },
  {
    key: "style",
    label: "回复风格",
    placeholder: "例如：先给结论，少用术语",
    icon: MessageSquareText,
    file: "preferences.md",
  },
  { key: "tools", label: "常用工具", placeholder: "例如：飞书、Excel、VS Code", icon: Wrench, file: "preferences.md" },
];
