/*
 * Shows the controls that pick from options or turn something on and off, each wired to local
 * state so that it can be tried out. Several controls share one state on purpose of comparison: a
 * change in one is handed to the others on the next render. The model list is also used by the
 * samples of lists.
 */
import { useState } from "react";
import { Checkbox } from "../../../src/renderer/ui/checkbox";
import { Combobox } from "../../../src/renderer/ui/combobox";
import { LevelSlider } from "../../../src/renderer/ui/level-slider";
import { RadioChoice } from "../../../src/renderer/ui/radio-choice";
import { SegmentedChoice } from "../../../src/renderer/ui/segmented-choice";
import { Select } from "../../../src/renderer/ui/select";
import { Switch } from "../../../src/renderer/ui/switch";
import { Section, Specimens } from "./section";

const efforts = [
  { value: "low", label: "低" },
  { value: "medium", label: "中" },
  { value: "high", label: "高" },
];

/**
 * Each label gets a number from its position, counted from 1: index 0 becomes "model-1" and index
 * 13 "model-14". Indexes 0 to 4 fall into the first group and the rest into the second. Moving a
 * label therefore changes its value, and with it what the initial selections below point at.
 */
export const models = [
  "通用对话",
  "通用对话（长文本）",
  "深度思考",
  "深度思考 · 预览版，名字特别长的模型，用来看看放不下时会怎样",
  "快速回答",
  "代码助手",
  "代码助手（长文本）",
  "看图说话",
  "文档分析",
  "翻译",
  "数学",
  "写作",
  "语音转写",
  "向量嵌入",
].map((label, index) => ({
  value: `model-${index + 1}`,
  label,
  description: `model-${index + 1}`,
  group: index < 5 ? "推荐" : "其他",
}));

export function Choices() {
  // Shared by the segmented choice, the slider and the second Select. That Select is always passed
  // null, so it keeps its placeholder, and a pick in it moves the other two.
  const [effort, setEffort] = useState("medium");
  const [model, setModel] = useState<string | null>("model-3");
  // A plain string where the Select's model may be null. The two start on different entries and do
  // not follow each other.
  const [modelId, setModelId] = useState("model-7");
  const [proxy, setProxy] = useState("system");
  // One flag behind the checkboxes and switches. The second switch shows its opposite and so
  // negates the new value before storing it: turning it on stores false.
  const [isOn, setIsOn] = useState(true);
  return (
    <Section title="选择">
      <Select label="默认模型" options={models} value={model} onChange={setModel} />
      <Select label="思考强度" options={efforts} value={null} onChange={setEffort} placeholder="选择强度" />
      <SegmentedChoice label="思考强度" options={efforts} value={effort} onChange={setEffort} />
      <Combobox label="模型名称" suggestions={models} value={modelId} onChange={setModelId} />
      <LevelSlider aria-label="思考强度" levels={efforts} value={effort} onChange={setEffort} />
      <RadioChoice
        label="代理"
        options={[
          { value: "off", label: "不使用代理" },
          { value: "system", label: "使用系统代理", description: "检测到 http://127.0.0.1:7890" },
          { value: "manual", label: "手动设置", description: "由管理员停用", disabled: true },
        ]}
        value={proxy}
        onChange={setProxy}
      />
      <Checkbox label="同时删除项目文件夹" description="文件会移到回收站。" checked={isOn} onChange={setIsOn} />
      <Checkbox label="全部模型" checked="mixed" onChange={setIsOn} />
      <Checkbox label="停用的选项" checked={false} disabled onChange={setIsOn} />
      <Specimens name="开关">
        <Switch aria-label="开" checked={isOn} onChange={setIsOn} />
        <Switch aria-label="关" checked={!isOn} onChange={(next) => setIsOn(!next)} />
        <Switch aria-label="正在保存" checked isBusy onChange={setIsOn} />
        <Switch aria-label="停用" checked disabled onChange={setIsOn} />
        <Switch aria-label="停用" checked={false} disabled onChange={setIsOn} />
      </Specimens>
    </Section>
  );
}
