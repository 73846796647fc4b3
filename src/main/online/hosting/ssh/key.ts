import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { readOptional } from '#main/base/platform'
import { platform, withFileLock, writeTextAtomic } from '#shared/platform'

const KEY_COMMENT = 'yeltocode-app'
const KIND = 'ssh-ed25519'
const MAGIC = Buffer.from('openssh-key-v1\0')
const ARMOUR = /-----BEGIN OPENSSH PRIVATE KEY-----([\s\S]+?)-----END OPENSSH PRIVATE KEY-----/

const number = (value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
const string = (value: string | Buffer) => Buffer.concat([number(Buffer.byteLength(value)), Buffer.from(value)])

const publicBlob = (publicKey: Buffer) => Buffer.concat([string(KIND), string(publicKey)])
const publicLine = (publicKey: Buffer, comment: string) =>
  `${KIND} ${publicBlob(publicKey).toString('base64')} ${comment}`

/** A key in the format of OpenSSH, which every ssh program reads. */
function generateEd25519(comment: string) {
  const { d, x } = generateKeyPairSync('ed25519').privateKey.export({ format: 'jwk' })
  return armoured(Buffer.from(d!, 'base64url'), Buffer.from(x!, 'base64url'), comment)
}

export function armoured(seed: Buffer, publicKey: Buffer, comment: string) {
  const check = randomBytes(4)
  const secret = Buffer.concat([
    check,
    check,
    string(KIND),
    string(publicKey),
    string(Buffer.concat([seed, publicKey])),
    string(comment),
  ])
  const padding = Buffer.from(Array.from({ length: (8 - (secret.length % 8)) % 8 }, (_, i) => i + 1))
  const body = Buffer.concat([
    MAGIC,
    ...['none', 'none', ''].map(string),
    number(1),
    string(publicBlob(publicKey)),
    string(Buffer.concat([secret, padding])),
  ])
  const lines = body.toString('base64').match(/.{1,70}/g)!
  const privateKey = `-----BEGIN OPENSSH PRIVATE KEY-----\n${lines.join('\n')}\n-----END OPENSSH PRIVATE KEY-----\n`
  return { privateKey, publicKey: publicLine(publicKey, comment) }
}

/** The public key's line, or nothing for a text that is no such key. */
export function publicFromPrivate(privateKey: string, comment: string): string | undefined {
  const body = Buffer.from(ARMOUR.exec(privateKey)?.[1]?.replace(/\s/g, '') ?? '', 'base64')
  if (!body.subarray(0, MAGIC.length).equals(MAGIC)) return undefined
  let at = MAGIC.length
  const next = () => {
    const length = body.readUInt32BE(at)
    if (at + 4 + length > body.length) throw new RangeError('cut short')
    at += 4 + length
    return body.subarray(at - length, at)
  }
  try {
    for (let skipped = 0; skipped < 3; skipped++) next()
    at += 4
    const blob = next()
    const kind = blob.subarray(4, 4 + blob.readUInt32BE(0))
    const key = blob.subarray(8 + kind.length)
    return String(kind) === KIND && key.length === 32 ? publicLine(key, comment) : undefined
  } catch {
    return undefined
  }
}

export interface AppKey {
  /** The private key's file. */
  key: string
  /** The line that a server must know. */
  publicKey: string
}

const readOrEmpty = async (path: string) => (await readOptional(path)) ?? ''

async function readKey(key: string): Promise<AppKey | undefined> {
  const publicFile = `${key}.pub`
  const [known, stored] = await Promise.all([key, publicFile].map(readOrEmpty))
  // An empty one, as a power cut leaves it, has nothing to lose.
  if (!known) return undefined
  const publicKey = publicFromPrivate(known, KEY_COMMENT)
  if (!publicKey) {
    throw new Error(`Ключ хостинга повреждён: ${key}. Его нельзя перезаписать молча - на серверах стоит его пара.`)
  }
  await platform.restrictToOwner(key)
  if (stored?.trim() !== publicKey) await writeFile(publicFile, `${publicKey}\n`, { mode: 0o644 })
  return { key, publicKey }
}

async function makeKey(key: string): Promise<AppKey> {
  const { privateKey, publicKey } = generateEd25519(KEY_COMMENT)
  await writeTextAtomic(key, privateKey)
  await platform.restrictToOwner(key)
  await writeFile(`${key}.pub`, `${publicKey}\n`, { mode: 0o644 })
  return { key, publicKey }
}

/** The application's own key, made when there is none. One that is damaged is never replaced: servers know its pair. */
export async function readOrMakeKey(folder: string): Promise<AppKey> {
  const key = join(folder, 'id_ed25519')
  // Another profile may be making it just now.
  return (await readKey(key)) ?? withFileLock(key, async () => (await readKey(key)) ?? makeKey(key))
}
