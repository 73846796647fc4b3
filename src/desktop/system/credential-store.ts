// The key rings of Windows (Credential Manager) and macOS (Keychain).
import { homedir } from 'node:os'
import { join } from 'node:path'
import { withFileLock } from '#shared/platform'

interface StoreEntry {
  getPassword(): Promise<string | null>
  setPassword(password: string): Promise<void>
}

/** The user's master key. When there is none yet, `newKey` is stored as it. */
export async function keyFromCredentialStore(newKey: Buffer): Promise<Buffer> {
  // A native module, which Linux never needs to load.
  const { AsyncEntry } = await import('@napi-rs/keyring')
  return keyFromEntry(new AsyncEntry('YeltoCode', 'master-key'), join(homedir(), '.yeltocode-master-key'), newKey)
}

export async function keyFromEntry(entry: StoreEntry, lockPath: string, newKey: Buffer): Promise<Buffer> {
  // A store that is locked rejects; only one without the entry answers nothing.
  const read = async () => {
    const stored = await entry.getPassword()
    return stored ? Buffer.from(stored, 'base64') : undefined
  }
  // Of two profiles that start together, the second must not replace the key with which the first already seals.
  const create = async () => {
    const known = await read()
    if (known) return known
    await entry.setPassword(newKey.toString('base64'))
    return newKey
  }
  return (await read()) ?? withFileLock(lockPath, create)
}
