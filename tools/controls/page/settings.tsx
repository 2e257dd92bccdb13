/*
 * Shows setting rows as they stand in a settings page: two groups, with rows that hold a segmented
 * choice, a select, switches and a text field. The values live in local state only, so nothing is
 * saved and a reload brings back the initial ones.
 */
import { Bell, Plus } from "lucide-react";
import { useState } from "react";
import { Badge } from "../../../src/renderer/ui/badge";
import { Button } from "../../../src/renderer/ui/button";
import { SegmentedChoice } from "../../../src/renderer/ui/segmented-choice";
import { Select } from "../../../src/renderer/ui/select";
import { SettingGroup } from "../../../src/renderer/ui/setting-group";
import { SettingRow } from "../../../src/renderer/ui/setting-row";
import { Switch } from "../../../src/renderer/ui/switch";
import { TextField } from "../../../src/renderer/ui/text-field";
import { Section } from "./section";

export function Settings() {
  // Moves only the selected segment of this sample. The theme of the page itself belongs to
  // ThemeSwitch and does not change with it.
  const [theme, setTheme] = useState("system");
  // Like the theme, it starts on the value of one of the options passed below; a new initial value
  // has to be one of them.
  const [language, setLanguage] = useState("zh");
  // Shared by the notification row and the channel row, so flipping one switch flips the other as
  // well.
  const [isOn, setIsOn] = useState(true);
  const [address, setAddress] = useState("127.0.0.1:7890");
  // The wording of a row goes to SettingRow and the control is its child. The channel row holds
  // two badges besides its switch, and there the switch has a label of its own that names the
  // channel.
  return (
    <Section title="设置行">
      <SettingGroup title="通用">
        <SettingRow label="外观" description="跟随系统时，白天浅色，夜里深色。">
          <SegmentedChoice
            options={[
              { value: "light", label: "浅色" },
              { value: "dark", label: "深色" },
              { value: "system", label: "跟随系统" },
            ]}
            value={theme}
            onChange={setTheme}
          />
        </SettingRow>
        <SettingRow label="回答使用的语言">
          <Select
            options={[
              { value: "zh", label: "简体中文" },
              { value: "tw", label: "繁体中文" },
              { value: "auto", label: "与问题相同" },
            ]}
            value={language}
            onChange={setLanguage}
          />
        </SettingRow>
        <SettingRow
          icon={<Bell className="size-4" />}
          label="完成时通知"
          description="智能体做完一件事或者需要你确认时，即使窗口不在前面也会提醒。"
        >
          <Switch checked={isOn} onChange={setIsOn} />
        </SettingRow>
        <SettingRow label="代理地址">
          <TextField value={address} onChange={setAddress} />
        </SettingRow>
      </SettingGroup>
      <SettingGroup
        title="模型渠道"
        actions={
          <Button size="small" icon={<Plus />}>
            添加渠道
          </Button>
        }
      >
        <SettingRow label="公司内部的模型网关" description="自定义 · 12 个模型已启用">
          <Badge>Claude</Badge>
          <Badge tone="warning">Pi 实验</Badge>
          <Switch aria-label="启用公司内部的模型网关渠道" checked={isOn} onChange={setIsOn} />
        </SettingRow>
      </SettingGroup>
    </Section>
  );
}
