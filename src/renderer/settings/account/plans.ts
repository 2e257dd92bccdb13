/*
 * Turns the untyped price configuration into the plans and the VIP offer that can be shown. Every
 * amount is checked before use, and one bad value rejects the whole list with a message fit for
 * display. The free plan is fixed here and comes first.
 */
import { isRecord } from "@riziro/shared";
import type { Fields } from "../../state/account/requests";

export interface Plan {
  /** As the service calls it; "free" is that of everybody. */
  id: string;
  name: string;
  monthlyRmb: number;
  yearlyRmb: number;
  features: readonly string[];
  isFeatured: boolean;
}

interface PlanCatalog {
  plans: readonly Plan[];
  vip: { price: number; discount: number; extraDrip: number };
}

/**
 * These ids are the keys looked up in the configuration, and their order is that of the result.
 */
const PAID = ["standard", "plus", "pro"] as const;
const FREE: Plan = {
  id: "free",
  name: "Free",
  monthlyRmb: 0,
  yearlyRmb: 0,
  features: ["使用自己的模型渠道", "全部本地功能"],
  isFeatured: false,
};

const amounts = <Name extends string>(value: unknown, names: readonly Name[], refusal: string) => {
  const fields: Fields = isRecord(value) ? value : {};
  // Number.isFinite does not convert, so a missing field, "30" or NaN fails, while 0 passes.
  const isWhole = names.every((name) => Number.isFinite(fields[name]) && (fields[name] as number) >= 0);
  if (!isWhole) throw new Error(refusal);
  return fields as Record<Name, number>;
};

/** Throws when a price is missing or impossible: a part of a price list would sell something else. */
export function readPlans(config: unknown): PlanCatalog {
  const { plans, vip } = isRecord(config) ? config : {};
  const offer = amounts(vip, ["price", "discount", "extraDrip"], "无效的 VIP 报价");
  // The discount is the share of the price still paid: 0.88 is displayed as 8.8 折, and anything
  // above 1 would be a surcharge.
  if (offer.discount > 1) throw new Error("无效的 VIP 报价");
  const paid = PAID.map((id): Plan => {
    const plan = amounts(
      isRecord(plans) && plans[id],
      ["monthlyRmb", "yearlyRmb", "welcomeBonus", "dailyDrip"],
      "无效的套餐报价",
    );
    return {
      id,
      name: id[0]!.toUpperCase() + id.slice(1),
      monthlyRmb: plan.monthlyRmb,
      yearlyRmb: plan.yearlyRmb,
      features: [
        `首购红包 ${plan.welcomeBonus} 积分`,
        `每日 drip ${plan.dailyDrip} 积分`,
        "模型与工具以渠道、预设和权限配置为准",
      ],
      isFeatured: id === "plus",
    };
  });
  return { plans: [FREE, ...paid], vip: offer };
}
