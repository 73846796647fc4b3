import { createHash } from 'node:crypto'
import { MAX_PACKAGE_BYTES } from './limits.ts'
import { packagePath } from './package-path.ts'

const FILES = 1000
/** Served by the runtime itself. */
const RESERVED = ['__host__.html', '__host__.mjs']
/** Folders that are no part of a package, wherever they stand. */
const LEFT_OUT = ['node_modules', '.git']

export const isLeftOut = (path: string): boolean => path.split('/').some((segment) => LEFT_OUT.includes(segment))

/** One order for ever: in that of the user's own language the same files would have another digest. */
const { compare } = new Intl.Collator('en')
const inOrder = ([a]: [string, unknown], [b]: [string, unknown]) => compare(a, b) || (a < b ? -1 : 1)

/** The files of a package while it is read. Nothing gets past the limits, whatever an archive declares. */
export class PackageContents {
  readonly files = new Map<string, Uint8Array>()
  private readonly taken = new Set<string>()
  private size = 0

  /** How much may still come. */
  get room(): number {
    return MAX_PACKAGE_BYTES - this.size
  }

  add(path: string, bytes: Uint8Array): void {
    if (RESERVED.includes(packagePath(path))) throw new Error('Зарезервированное имя файла')
    const key = path.toLowerCase()
    if (this.files.size >= FILES || this.taken.has(key)) {
      throw new Error('Повторяющийся путь или слишком много файлов')
    }
    this.size += bytes.length
    if (this.room < 0) throw new Error('Пакет больше 32 МБ')
    this.taken.add(key)
    this.files.set(path, bytes)
  }

  digest(): string {
    const hash = createHash('sha256')
    for (const [path, bytes] of [...this.files].sort(inOrder)) {
      hash.update(path).update('\0').update(bytes).update('\0')
    }
    return hash.digest('hex')
  }
}
