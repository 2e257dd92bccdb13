import type { ProviderId } from "@riziro/shared/providers";

/** A letter on the colour by which people know the provider: hue and saturation, as the theme has the same lightness. */
const marks: Readonly<Record<ProviderId, readonly [sign: string, hue: number, saturation: number]>> = {
  deepseek: ["D", 232, 72],
  "kimi-api": ["K", 225, 10],
  "kimi-coding": ["K", 210, 70],
  zhipu: ["智", 222, 74],
  "zhipu-coding": ["智", 205, 70],
  "zhipu-coding-team": ["智", 190, 62],
  qwen: ["通", 252, 62],
  "qwen-anthropic": ["通", 270, 54],
  doubao: ["豆", 200, 76],
  "ark-coding-plan": ["方", 214, 66],
  minimax: ["M", 345, 68],
  xiaomi: ["米", 24, 84],
  "xiaomi-token-plan": ["米", 36, 76],
  anthropic: ["A", 17, 56],
  openai: ["O", 165, 56],
  google: ["G", 217, 76],
  xai: ["X", 225, 6],
  "opencode-go-openai": ["C", 150, 34],
  "openai-codex": ["G", 165, 46],
  ollama: ["O", 225, 8],
  local: ["本", 225, 18],
  custom: ["自", 225, 18],
  "openai-responses": ["R", 165, 30],
  "anthropic-compatible": ["兼", 17, 30],
};

interface ProviderMarkProps {
  provider: string;
  /** Beside two lines of text; otherwise it has the size of an icon. */
  isLarge?: boolean;
}

export function ProviderMark({ provider, isLarge = false }: ProviderMarkProps) {
  const [sign, hue, saturation] = marks[provider as ProviderId] ?? ["?", 225, 8];
  return (
    <svg viewBox="0 0 24 24" aria-hidden className={`shrink-0 ${isLarge ? "size-7" : "size-4"}`}>
      <rect width="24" height="24" rx="6" fill={`hsl(${hue} ${saturation}% 44%)`} />
      <text x="12" y="12.5" textAnchor="middle" dominantBaseline="central" fontSize="14" fontWeight="600" fill="white">
        {sign}
      </text>
    </svg>
  );
}
