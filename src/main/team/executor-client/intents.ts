import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, serialQueue, sharedRun } from '#shared/base'
import { damagedFile, readWithBackup, sha256, writeJsonAtomic } from '#shared/platform'

/** A command that was sent, or was about to be. */
export interface DesktopIntent {
  /** of the operation, however often the command is sent */
  id: string
  scope: string
  kind: string
  /** of kind, scope and input */
  digest: string
  createdAt: number
}

export const intentDigest = (kind: string, scope: string, input: unknown): string =>
  sha256(JSON.stringify([kind, scope, input]))

const isIntent = (value: unknown): value is DesktopIntent =>
  isRecord(value) && [value.id, value.digest, value.scope].every((field) => typeof field === 'string')

const normalize = (intents: unknown) => (Array.isArray(intents) && intents.every(isIntent) ? intents : null)

/**
 * Of a damaged journal, its backup. Without both it begins anew, and still nothing is done twice: the executor takes no command
 * for a target of which it doesn't know what became of the last one, or which has changed since.
 */
async function readIntents(path: string): Promise<DesktopIntent[]> {
  const { value, blocked } = await readWithBackup(path, normalize)
  if (blocked) throw new Error('Журнал команд Desktop не читается. Проверьте права на папку данных и место на диске.')
  if (!value && existsSync(path) && !damagedFile(path)) {
    throw new Error('Журнал команд Desktop повреждён, и его копия не сохранилась. Проверьте место на диске.')
  }
  return value ?? []
}

/** Remembers under which id each target's last command went out, so that repeating it never does it twice. */
export class DesktopIntents {
  private intents?: DesktopIntent[]
  private readonly writes = serialQueue()
  private readonly path: string
  private readonly load = sharedRun(async () => {
    this.intents ??= await readIntents(this.path)
    return this.intents
  })

  constructor(directory: string) {
    this.path = join(directory, 'desktop-intents.json')
  }

  async of(scope: string): Promise<DesktopIntent | undefined> {
    return (await this.load()).find((intent) => intent.scope === scope)
  }

  /** Is on the disk when this resolves. */
  async add(command: Pick<DesktopIntent, 'scope' | 'kind' | 'digest'>): Promise<DesktopIntent> {
    const intent = { id: randomUUID(), ...command, createdAt: Date.now() }
    await this.load()
    this.intents = [...(this.intents ?? []), intent]
    await this.save()
    return intent
  }

  async drop({ id }: DesktopIntent): Promise<void> {
    await this.load()
    this.intents = this.intents?.filter((intent) => intent.id !== id)
    await this.save()
  }

  private save(): Promise<void> {
    return this.writes.run(() => writeJsonAtomic(this.path, this.intents, { pretty: true }))
  }
}
