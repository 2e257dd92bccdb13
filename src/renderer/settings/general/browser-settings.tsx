/*
 * Shows the web addresses that the browser uses, each in a field of its own that is checked and
 * saved when it is committed. The rows share AddressSetting and differ in their texts and in the
 * setting they name. The home page alone brings its own way of saving; the others go through
 * saveSetting.
 */
import type { AppSettings } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useSavedOnLeaving } from "../../lib/use-saved-on-leaving";
import { useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { TextField } from "../../ui/text-field";

/** Of the browser that person and agents share. */
export function BrowserSettings() {
  return (
    <SettingGroup title="浏览器">
      <AddressSetting
        name="browserHomeUrl"
        label="默认首页"
        description="新页面打开的网址；留空则打开起始页"
        placeholder="起始页"
        fault="请输入完整的 http:// 或 https:// 地址，或留空使用起始页"
        save={saveHome}
      />
      <AddressSetting
        name="browserSearchUrl"
        label="搜索引擎"
        description="在地址栏输入文字时用它搜索；填写搜索页的网址"
        placeholder="https://www.bing.com/search"
      />
      <AddressSetting
        name="pageTranslationUrl"
        label="网页翻译服务"
        description="翻译网页时，页面文字会发给它"
        placeholder="公共翻译服务"
      />
      <AddressSetting
        name="siteIconServiceUrl"
        label="站点图标服务"
        description="网站自己没有图标时，向它询问书签的图标"
        placeholder="不使用"
      />
      <AddressSetting
        name="certificateBlacklistUrl"
        label="不可信网站名单"
        description="填写名单的网址；证书在名单里的网站会被拦下"
        placeholder="不使用"
      />
    </SettingGroup>
  );
}

type AddressName =
  "browserHomeUrl" | "browserSearchUrl" | "pageTranslationUrl" | "siteIconServiceUrl" | "certificateBlacklistUrl";

interface AddressSettingProps {
  name: AddressName;
  label: string;
  description: string;
  /** What holds while there is none. */
  placeholder: string;
  /** Says what is wrong with an address that is none. */
  fault?: string;
  save?(address: string): Promise<void>;
}

function AddressSetting({ name, label, description, placeholder, ...props }: AddressSettingProps) {
  // The default for `save` is built from the setting's name, so a row without special needs only
  // has to name its setting.
  const { fault = "请输入完整的 http:// 或 https:// 地址，或留空使用默认值", save = saveSetting(name) } = props;
  const saved = useAppSetting(name) ?? "";
  const field = useSavedOnLeaving(saved, async (address) => {
    // An empty address skips the check and is saved as it is, since emptiness means that the
    // default holds. For anything else the check comes before the request, so a malformed address
    // is never sent.
    if (address && !isWebAddress(address)) throw new Error(fault);
    await save(address);
  });
  return (
    <SettingRow label={label} description={description}>
      <TextField
        value={field.text}
        inputMode="url"
        placeholder={placeholder}
        error={field.failure}
        readOnly={field.isSaving}
        onChange={field.type}
        onSave={() => void field.commit()}
      />
    </SettingRow>
  );
}

/**
 * URL.parse gives null for text that is no URL, so "bing.com" ends as an empty protocol and is
 * refused. "localhost:3000" does parse, but with "localhost:" as its protocol, and is refused as
 * well.
 */
const isWebAddress = (text: string) => /^https?:$/.test(URL.parse(text)?.protocol ?? "");

/**
 * The name becomes the key, so only this one setting is part of the update.
 */
const saveSetting = (name: AddressName) => async (address: string) => {
  await desktopAPI.updateSettings({ [name]: address } satisfies Partial<AppSettings>);
};

async function saveHome(address: string): Promise<void> {
  try {
    await desktopAPI.updateBrowserHomeUrl(address);
  } catch (error) {
    console.error("[通用设置] 更新默认首页失败:", error);
    toast.error("默认首页保存失败");
    // Thrown again, because a normal return would tell the field that the address was saved. The
    // original error stays attached as the cause.
    throw new Error("首页保存失败，当前输入尚未保存；请重新失焦重试", { cause: error });
  }
}
