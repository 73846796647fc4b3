// Keeps the passwords that the application fills in from the agents who drive the page.

import { isRecord } from '#shared/base'

const STRUCK = '•••'
/** A shorter text is no secret, and striking it would tear up everything. */
const LEAST = 3
const KEPT = 20

/** A secret as it stands in a text, in JSON, in an address and in a sent form. */
const formsOf = (secret: string): string[] => [
  secret,
  JSON.stringify(secret).slice(1, -1),
  encodeURIComponent(secret.toWellFormed()),
  new URLSearchParams({ '': secret }).toString().slice(1),
]

/** Texts that no agent may read. */
export class Secrets {
  private secrets: string[] = []

  get all(): readonly string[] {
    return this.secrets
  }

  add(secret: string): void {
    if (secret.length >= LEAST)
      this.secrets = [...this.secrets.filter((other) => other !== secret), secret].slice(-KEPT)
  }

  strike<T>(value: T): T {
    if (this.secrets.length === 0) return value
    if (typeof value === 'string') {
      return this.secrets.flatMap(formsOf).reduce<string>((text, form) => text.replaceAll(form, STRUCK), value) as T
    }
    if (Array.isArray(value)) return value.map((inner) => this.strike(inner)) as T
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [this.strike(key), this.strike(inner)])) as T
  }
}

/** A document that an agent drives. */
interface Holder {
  /** Tabs that have opened one another share it: a script in one of them gets at the others. */
  family: string
  hasSecret: boolean
  /** Where an agent's script has run in it. */
  scriptedAt?: string
}

const holders = new Set<Holder>()

/** The secrets of one tab, and who may read its present document. */
export class GuardedSecrets extends Secrets {
  private holder: Holder | undefined

  /** The secrets that may stand on the page now. */
  get present(): readonly string[] {
    return this.holder?.hasSecret ? this.all : []
  }

  guard(secret: string, family: string): void {
    this.add(secret)
    this.hold(family).hasSecret = true
  }

  /** An agent's script runs in the document, and may leave something behind that waits for a secret. */
  noteScript(family: string, origin: string): void {
    this.hold(family).scriptedAt = origin
  }

  isGuarded = (family: string): boolean => [...holders].some((holder) => holder.family === family && holder.hasSecret)

  /** Scripts of another site reach the window, but not what is in it. */
  isScripted = (family: string, origin: string): boolean =>
    [...holders].some((holder) => holder.family === family && holder.scriptedAt === origin)

  /** The document has been left. */
  release(): void {
    if (this.holder) holders.delete(this.holder)
    this.holder = undefined
  }

  private hold(family: string): Holder {
    this.holder ??= { family, hasSecret: false }
    holders.add(this.holder)
    return this.holder
  }
}
