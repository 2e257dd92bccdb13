import claude from "@lobehub/icons-static-svg/icons/claude-color.svg";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek-color.svg";
import doubao from "@lobehub/icons-static-svg/icons/doubao-color.svg";
import gemini from "@lobehub/icons-static-svg/icons/gemini-color.svg";
import grok from "@lobehub/icons-static-svg/icons/grok.svg";
import kimi from "@lobehub/icons-static-svg/icons/kimi.svg";
import minimax from "@lobehub/icons-static-svg/icons/minimax-color.svg";
import ollama from "@lobehub/icons-static-svg/icons/ollama.svg";
import openai from "@lobehub/icons-static-svg/icons/openai.svg";
import opencode from "@lobehub/icons-static-svg/icons/opencode.svg";
import qwen from "@lobehub/icons-static-svg/icons/qwen.svg";
import volcengine from "@lobehub/icons-static-svg/icons/volcengine-color.svg";
import xiaomi from "@lobehub/icons-static-svg/icons/xiaomimimo.svg";
import zhipu from "@lobehub/icons-static-svg/icons/zhipu-color.svg";
import { isProviderId, type ProviderId } from "@riziro/shared/providers";
import { Boxes, HardDrive, Plug } from "lucide-react";
import type { ReactElement } from "react";

const inColour = (address: string) => <img src={address} alt="" draggable={false} />;

/** A logo of one colour takes that of the text, or it would vanish in one of the themes. */
const inInk = (address: string) => (
  <span className="bg-foreground" style={{ mask: `url("${address}") center / contain no-repeat` }} />
);

const logos: Readonly<Record<ProviderId, ReactElement>> = {
  deepseek: inColour(deepseek),
  "kimi-api": inInk(kimi),
  "kimi-coding": inInk(kimi),
  zhipu: inColour(zhipu),
  "zhipu-coding": inColour(zhipu),
  "zhipu-coding-team": inColour(zhipu),
  qwen: inInk(qwen),
  "qwen-anthropic": inInk(qwen),
  doubao: inColour(doubao),
  "ark-coding-plan": inColour(volcengine),
  minimax: inColour(minimax),
  xiaomi: inInk(xiaomi),
  "xiaomi-token-plan": inInk(xiaomi),
  anthropic: inColour(claude),
  openai: inInk(openai),
  google: inColour(gemini),
  xai: inInk(grok),
  "opencode-go-openai": inInk(opencode),
  "openai-codex": inInk(openai),
  ollama: inInk(ollama),
  local: <HardDrive />,
  custom: <Plug />,
  "openai-responses": inInk(openai),
  // Whoever speaks a vendor's protocol is not that vendor.
  "anthropic-compatible": <Plug />,
};

interface ProviderLogoProps {
  provider: string;
  /** On a tile, beside two lines of text; otherwise it has the size of an icon. */
  isLarge?: boolean;
}

/** The sign by which people know a provider. Its name always stands beside it, so screen readers pass it by. */
export function ProviderLogo({ provider, isLarge = false }: ProviderLogoProps) {
  const size = isLarge ? "size-8 rounded-md border border-border bg-field p-1.5" : "size-4";
  return (
    <span aria-hidden className={`flex shrink-0 text-muted-foreground *:size-full ${size}`}>
      {isProviderId(provider) ? logos[provider] : <Boxes />}
    </span>
  );
}
