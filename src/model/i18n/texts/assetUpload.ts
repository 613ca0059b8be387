/*
 * Holds the wording for the states of a file upload.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The percent sign belongs to the text, so `percent` is a bare number: 40 gives "Uploading 40%".
 */
export const assetUploadTexts = {
  "assetUpload.failed": ["上传失败", "上傳失敗", "Upload failed"],
  "assetUpload.retry": ["重试", "重試", "Try again"],
  "assetUpload.uploading": [
    "正在上传 {{percent}}%",
    "正在上傳 {{percent}}%",
    "Uploading {{percent}}%",
  ],
  "assetUpload.waiting": ["等待上传", "等待上傳", "Waiting to upload"],
} as const satisfies TextTable
