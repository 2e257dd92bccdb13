/*
 * Shows the logos in a grid for use as bot pictures, each with a button that saves its PNG. The id
 * in the `logos` table ties everything together: it finds the bundled picture for the preview and
 * forms the path of the resource that is saved. Preview and download are thus separate routes to
 * files of the same name.
 */
import { Download } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";

/**
 * Vite resolves this at build time, so the pattern has to be a literal. The result maps each file
 * path to the URL of the picture, not to its content.
 */
const pictures = import.meta.glob<string>("../../../../../shipped/riziro-logos/*.png", {
  eager: true,
  query: "?url",
  import: "default",
});
/**
 * Compares the end of the path including the slash, so "blue" matches only a file named exactly
 * `riziro-blue.png`. An id without a file gives undefined, and the image then has no source.
 */
const pictureOf = (id: string) => Object.entries(pictures).find(([path]) => path.endsWith(`/riziro-${id}.png`))?.[1];

/** Where nothing is behind the logo. */
const checkered = "repeating-conic-gradient(#c9c9c9 0% 25%, #ffffff 0% 50%) 0 0 / 16px 16px";
/**
 * A new row needs a PNG named after its id in the globbed folder. `ground` goes into the CSS
 * `background` shorthand, which is why it may be a colour, a gradient or the checkered pattern. It
 * colours only the area behind the preview and isn't part of the saved picture.
 */
const logos: readonly [id: string, name: string, description: string, ground: string][] = [
  ["black", "经典黑", "黑色背景，适合浅色界面", "#111111"],
  ["white", "纯白版", "白色背景，适合深色界面", "#ffffff"],
  ["blue", "品牌蓝", "深蓝背景，适合正式场合", "#17366f"],
  ["purple", "紫色版", "紫色调，个性风格", "#3f1f73"],
  ["gradient", "渐变版", "蓝紫渐变背景", "linear-gradient(135deg, #2f6be0, #8a3ffc)"],
  ["transparent", "透明底", "无背景，可叠加任意颜色", checkered],
  ["coral", "珊瑚橘", "Pantone 2019 Living Coral", "#FF6F61"],
  ["veri-peri", "长春花蓝", "Pantone 2022 Very Peri", "#6667AB"],
  ["viva-magenta", "非凡洋红", "Pantone 2023 Viva Magenta", "#BB2649"],
  ["mocha-mousse", "摩卡慕斯", "Pantone 2025 Mocha Mousse", "#A47764"],
  ["emerald", "翡翠绿", "Pantone 2013 Emerald", "#009473"],
  ["8bit", "8bit 像素风", "复古像素游戏风格", "#1a1a2e"],
  ["cyberpunk", "赛博朋克", "霓虹赛博风格", "#0d0221"],
  ["futuristic", "未来质感", "金属全息科技风", "#4a4a4a"],
];

const hints = [
  "建议使用 PNG 格式，飞书/钉钉头像推荐 200x200 以上。",
  "透明背景版本适合需要自定义背景色的平台。",
  "渐变版和科技风格在社交平台头像中辨识度最高。",
];

/** For the pictures of bots. */
export function LogoGallery() {
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup title="品牌 Logo" description="下载 Riziro Logo 用作机器人头像，让用户一眼认出你的 AI 助手">
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(150px,1fr))] gap-3 p-4">
          {logos.map(([id, name, description, ground]) => (
            <li key={id} className="flex flex-col gap-2 rounded-md border border-border p-2.5">
              <div className="flex justify-center rounded-sm py-4" style={{ background: ground }}>
                <img src={pictureOf(id)} alt="" draggable={false} className="size-20" />
              </div>
              <div className="min-w-0 flex-1">
                <p className="text-control font-medium">{name}</p>
                <p className="text-caption text-muted-foreground">{description}</p>
              </div>
              <SaveButton id={id} name={name} />
            </li>
          ))}
        </ul>
      </SettingGroup>
      <SettingGroup title="使用提示" description="在机器人平台设置头像时参考">
        <ul className="flex flex-col gap-1 px-4 py-3 text-control text-muted-foreground">
          {hints.map((hint) => (
            <li key={hint}>{hint}</li>
          ))}
        </ul>
      </SettingGroup>
    </div>
  );
}

/**
 * A component of its own so that each logo has its own busy state; saving one leaves the other
 * buttons usable.
 */
function SaveButton({ id, name }: { id: string; name: string }) {
  const save = useAction("保存失败，请重试", async () => {
    const isSaved = await desktopAPI.saveResourceFileAs(`riziro-logos/riziro-${id}.png`, `riziro-${id}.png`);
    // A false result is passed over without a toast. Only a rejected call leads to the failure
    // text above.
    if (isSaved) toast.success(`${name} 已保存`);
  });
  return (
    <Button size="small" icon={<Download />} aria-label={`下载${name}`} isBusy={save.isBusy} onClick={() => save.run()}>
      下载
    </Button>
  );
}
