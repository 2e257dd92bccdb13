import { useState } from "react";
import { SegmentedChoice } from "../../../src/renderer/ui/segmented-choice";
import { Select } from "../../../src/renderer/ui/select";
import { Switch } from "../../../src/renderer/ui/switch";
import { Section, Specimens } from "./section";

const efforts = [
  { value: "low", label: "低" },
  { value: "medium", label: "中" },
  { value: "high", label: "高" },
];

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
  const [effort, setEffort] = useState("medium");
  const [model, setModel] = useState<string | null>("model-3");
  const [isOn, setIsOn] = useState(true);
  return (
    <Section title="选择">
      <Select label="默认模型" options={models} value={model} onChange={setModel} />
      <Select label="思考强度" options={efforts} value={null} onChange={setEffort} placeholder="选择强度" />
      <SegmentedChoice label="思考强度" options={efforts} value={effort} onChange={setEffort} />
      <Specimens name="开关">
        <Switch aria-label="开" checked={isOn} onChange={setIsOn} />
        <Switch aria-label="关" checked={!isOn} onChange={(next) => setIsOn(!next)} />
        <Switch aria-label="停用" checked disabled onChange={setIsOn} />
        <Switch aria-label="停用" checked={false} disabled onChange={setIsOn} />
      </Specimens>
    </Section>
  );
}
