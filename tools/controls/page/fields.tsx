/*
 * Shows the text inputs with sample content, filled in, failing and disabled. Typing goes through
 * onChange into one state per field and comes back as value, while two fields have a constant
 * value and a handler that does nothing.
 */
import { useState } from "react";
import { SearchField } from "../../../src/renderer/ui/search-field";
import { SecretInput } from "../../../src/renderer/ui/secret-input";
import { TextArea } from "../../../src/renderer/ui/text-area";
import { TextField } from "../../../src/renderer/ui/text-field";
import { Section } from "./section";

export function Fields() {
  const [name, setName] = useState("公司内部的模型网关");
  // Starts as text that lacks the colon after the scheme, to go with the error below. That error
  // is a constant and no check runs here, so it stays while the address is edited.
  const [address, setAddress] = useState("https//api.example.com");
  const [key, setKey] = useState("sk-test-1234");
  const [query, setQuery] = useState("代理");
  const [prompt, setPrompt] = useState("你是一位严谨的编辑。请先通读全文，再指出三处最值得修改的地方，并说明理由。");
  return (
    <Section title="输入">
      <SearchField label="搜索设置" value={query} onChange={setQuery} />
      <TextField label="渠道名称" value={name} onChange={setName} />
      <TextField
        label="服务端点"
        error="地址要以 http:// 或 https:// 开头"
        value={address}
        onChange={setAddress}
        inputMode="url"
      />
      <SecretInput
        label="API Key"
        description="保存在这台电脑的钥匙串里，只发送给上面的地址。"
        value={key}
        onChange={setKey}
      />
      <TextField label="备注" placeholder="选填" value="" onChange={() => {}} />
      <TextField label="停用的输入框" disabled value="由管理员设置" onChange={() => {}} />
      <TextArea label="系统提示词" description="每个新对话开始时都会带上。" value={prompt} onChange={setPrompt} />
    </Section>
  );
}
