/*
 * Holds the message for a new note that could not be stored on the device.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The text speaks of this device and not of the cloud, so it suits a failed local write and not a
 * failed upload.
 */
export const shellCreateTexts = {
  "shellCreate.notSaved": [
    "笔记没能存到这台设备上，请再试一次",
    "筆記沒能存到這部裝置上，請再試一次",
    "The note could not be saved on this device. Please try again.",
  ],
} as const satisfies TextTable
