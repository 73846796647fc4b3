/** `mtime` keeps its fraction: it is the version that a later write expects to find. */
export type FsReadResult = { path: string; size: number; mtime: number } & (
  | { ok: true; text?: string; binary?: true; truncated?: true; readOnly?: true }
  | { ok: false; error: string; missing?: boolean }
)

/** `conflict`: the file was changed or deleted since it was read. */
export type FsWriteResult = { ok: true; mtime: number } | { ok: false; error: string; conflict?: true }

// These two forms throw: a default in their place would empty a file, or write over somebody's changes.

export function fileText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Содержимое файла должно быть текстом')
  return value
}

export function fileVersion(value: unknown): number | undefined {
  if (value === undefined || (typeof value === 'number' && Number.isFinite(value))) return value
  throw new Error('Некорректная версия файла')
}
