import { lstat, readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Entry, getFileNameLowLevel, openPromise, type ZipFile } from 'yauzl'
import { isLeftOut, PackageContents } from './contents.ts'
import { MAX_PACKAGE_BYTES } from './limits.ts'
import { packagePath } from './package-path.ts'

const ENTRIES = 1200
/** The part of a Unix mode that tells what the entry is. */
const FILE_TYPE = 0xf000
const PLAIN_TYPES = [0, 0x8000, 0x4000]
const LINKS = 'Симлинки запрещены'

/** Reads a folder with a built extension, or an installed version. */
export async function readFolder(folder: string): Promise<PackageContents> {
  const contents = new PackageContents()
  if ((await lstat(folder)).isSymbolicLink()) throw new Error(LINKS)

  async function walk(inside: string) {
    for (const name of await readdir(join(folder, inside))) {
      const path = inside ? `${inside}/${name}` : name
      if (isLeftOut(name)) continue
      const file = join(folder, packagePath(path))
      const facts = await lstat(file)
      if (facts.isSymbolicLink()) throw new Error(LINKS)
      if (facts.isDirectory()) await walk(path)
      else if (!facts.isFile() || facts.size > contents.room) throw new Error('Недопустимый файл')
      else contents.add(path, await readFile(file))
    }
  }
  await walk('')
  return contents
}

/** The name as it is stored: the library would mend some, and two ways to write one path must not pass. */
const nameOf = ({ generalPurposeBitFlag, fileNameRaw, extraFields }: Entry) =>
  getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true)

/** Stops inflating as soon as more comes than a package may hold. */
async function inflate(archive: ZipFile, entry: Entry, room: number): Promise<Uint8Array> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of (await archive.openReadStreamPromise(entry)) as AsyncIterable<Buffer>) {
    size += piece.length
    if (size > room) throw new Error('Пакет больше 32 МБ')
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

export async function readArchive(path: string): Promise<PackageContents> {
  if ((await stat(path)).size > MAX_PACKAGE_BYTES) throw new Error('Архив больше 32 МБ')
  const archive = await openPromise(path, { decodeStrings: false, autoClose: false }).catch((cause) => {
    throw new Error('Файл не читается как пакет расширения: это не архив, или он повреждён', { cause })
  })
  try {
    const contents = new PackageContents()
    const entries: Entry[] = []
    let declared = 0
    for await (const entry of archive.eachEntry()) {
      declared += entry.uncompressedSize
      if (entries.push(entry) > ENTRIES || declared > MAX_PACKAGE_BYTES) {
        throw new Error('Слишком большой распакованный архив')
      }
    }
    for (const entry of entries) {
      if (!PLAIN_TYPES.includes((entry.externalFileAttributes >>> 16) & FILE_TYPE)) {
        throw new Error('Специальные файлы запрещены')
      }
      const name = nameOf(entry)
      if (name.endsWith('/')) packagePath(name.slice(0, -1))
      else if (!isLeftOut(packagePath(name))) contents.add(name, await inflate(archive, entry, contents.room))
    }
    return contents
  } finally {
    archive.close()
  }
}
