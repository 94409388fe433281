import { errorMessage } from "../../core/text/failure-text.ts";

const QUOTA_ERROR_NAMES = ["QuotaExceededError", "NS_ERROR_DOM_QUOTA_REACHED"];

/** Says what to do when the browser has no room left; any other failure passes unchanged. */
export function mapQuotaError(error: unknown): unknown {
  const name = typeof error === "object" && error !== null && "name" in error ? error.name : undefined;
  return QUOTA_ERROR_NAMES.some((quotaName) => quotaName === name)
    ? new Error("浏览器存储空间已满：请先导出备份并删除旧项目，再重试写入。", { cause: error })
    : error;
}

/** The same for the phone's storage, whose message names the file in English. */
export function mapFullDevice(error: unknown): unknown {
  return /ENOSPC|no space left/i.test(errorMessage(error))
    ? new Error("手机存储空间已满：请先清理出一些空间，再重试。", { cause: error })
    : error;
}
