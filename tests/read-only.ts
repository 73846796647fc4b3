import { chmodSync } from 'node:fs'

const NOBODY = 65534

/** Runs `work` while the folder is read-only; under root, whom no mode stops, it runs as another user. */
export async function whileReadOnly<T>(folder: string, work: () => T | Promise<T>): Promise<T> {
  const isRoot = process.geteuid?.() === 0
  chmodSync(folder, 0o555)
  if (isRoot) process.seteuid?.(NOBODY)
  try {
    return await work()
  } finally {
    if (isRoot) process.seteuid?.(0)
    chmodSync(folder, 0o700)
  }
}
