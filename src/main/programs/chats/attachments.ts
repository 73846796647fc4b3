import { createReadStream, existsSync, type Stats } from 'node:fs'
import { copyFile, mkdir, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { words } from '#shared/base'
import { fileFailure, PRIVATE_FILE, PRIVATE_FOLDER, readImageData } from '#shared/platform'
import type { AttachmentRef } from '#shared/programs/chats'
import type { ContentBlock } from './engine.ts'

const IMAGE_MAX_PX = 2000
const TEXT_CAP = 200 * 1024
/** Enough for `TEXT_CAP` characters of any script. */
const TEXT_BYTES = 4 * TEXT_CAP
const MAX_ATTACHMENTS = 10
const MAX_COPY_BYTES = 50 * 1024 * 1024

const IMAGE_EXT = ['png', 'jpg', 'jpeg', 'gif', 'webp']
const TEXT_EXT = words(`
  txt md markdown json yaml yml toml xml html css scss js mjs cjs ts tsx jsx py rb go rs java kt c h cpp hpp cs php sh ps1
  bat cmd sql csv log ini env cfg conf svg vue svelte
`)

export interface StagedAttachments {
  refs: AttachmentRef[]
  blocks: ContentBlock[]
  imagePaths: string[]
  /** The same pictures as the user has them. */
  originals: string[]
  /** A warning for each file that was not taken. */
  warnings: string[]
}

interface Attachment {
  source: string
  name: string
  size: number
  /** The place of its copy. */
  path: string
}

type Stage = (file: Attachment) => Promise<{ ref: AttachmentRef; block: ContentBlock }>

const safeName = (name: string): string => name.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_').slice(0, 120) || 'file'

const stagePicture: Stage = async ({ source, name, size, path }) => {
  if (size > MAX_COPY_BYTES) throw new Error('картинка слишком большая')
  // Codex sends them on as they are: as PNG, ten photos make 70 MB with each request.
  const picture = await readImageData(source, IMAGE_MAX_PX, 'jpeg')
  if (!picture.ok) throw new Error(picture.error || 'картинка не прочиталась')
  const [head, mime] = /^data:([^;]+);base64,/.exec(picture.dataUrl) ?? []
  if (!head || !mime) throw new Error('неожиданный формат картинки')
  // The program would drop a broken one without a word. WebP alone is passed on as it is.
  if (picture.w === undefined && mime !== 'image/webp') throw new Error('картинка не прочиталась')
  const data = picture.dataUrl.slice(head.length)
  const bytes = Buffer.from(data, 'base64')
  await writeFile(path, bytes, { mode: PRIVATE_FILE })
  return {
    ref: { name, path, mime, size: bytes.length, source },
    block: { type: 'image', source: { type: 'base64', media_type: mime, data } },
  }
}

const stageOther: Stage = async ({ source, name, size, path }) => {
  const mime = 'application/octet-stream'
  const isCopied = size <= MAX_COPY_BYTES
  if (isCopied) await copyFile(source, path)
  const remark = isCopied ? '' : 'не скопирован, '
  return {
    ref: isCopied ? { name, path, mime, size, source } : { name, path: source, mime, size },
    block: { type: 'text', text: `[вложение: ${name}, ${mime}, ${size} байт, ${remark}путь ${source}]` },
  }
}

/** Nothing for one in another encoding, as Excel and PowerShell write them: the model would get noise in place of the letters. */
function textIn(bytes: Buffer): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: true })
  } catch {
    return undefined
  }
}

const stageText: Stage = async (file) => {
  const { source, name, size, path } = file
  const read = textIn(Buffer.concat(await createReadStream(source, { end: TEXT_BYTES - 1 }).toArray()))
  if (read === undefined) return stageOther(file)
  const isCut = read.length > TEXT_CAP || size > TEXT_BYTES
  // Half of an emoji would make the model's service refuse the whole turn.
  const text = isCut ? `${read.slice(0, TEXT_CAP).toWellFormed()}\n… (файл обрезан)` : read
  await writeFile(path, text, { mode: PRIVATE_FILE })
  return {
    ref: { name, path, mime: 'text/plain', size, source },
    block: { type: 'text', text: `<file name="${name}" path="${source}">\n${text}\n</file>` },
  }
}

/** The program looks into it by itself. */
const stageFolder: Stage = async ({ source, name }) => ({
  ref: { name, path: source, mime: 'inode/directory', size: 0 },
  block: { type: 'text', text: `[вложение: ${name}, папка, путь ${source}]` },
})

function stageFor(source: string, entry: Stats): Stage {
  if (entry.isDirectory()) return stageFolder
  if (!entry.isFile()) throw new Error('не файл')
  const extension = extname(source).slice(1).toLowerCase()
  if (IMAGE_EXT.includes(extension)) return stagePicture
  return TEXT_EXT.includes(extension) ? stageText : stageOther
}

/** As `freePath` puts it before the name. */
const COPY_STAMP = /^[a-z0-9]+-/

function freePath(folder: string, name: string): string {
  for (let time = Date.now(); ; time++) {
    const path = join(folder, `${time.toString(36)}-${name}`)
    if (!existsSync(path)) return path
  }
}

/** Copies the files of a turn into the chat's folder and makes of each a block for the program. */
export async function stageAttachments(chatFolder: string, paths: readonly string[]): Promise<StagedAttachments> {
  const staged: StagedAttachments = { refs: [], blocks: [], imagePaths: [], originals: [], warnings: [] }
  if (paths.length > MAX_ATTACHMENTS) staged.warnings.push(`вложений больше ${MAX_ATTACHMENTS} — лишние пропущены`)
  const sources = paths.filter((path) => path.trim()).slice(0, MAX_ATTACHMENTS)
  const folder = join(chatFolder, 'attachments')
  /** Characters of the texts that are sent along. */
  let inlined = 0
  if (sources.length > 0) await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
  for (const source of sources) {
    try {
      const entry = await stat(source)
      // A turn that is sent again has the copies of the first time.
      const isCopy = dirname(source) === folder
      const name = safeName(isCopy ? basename(source).replace(COPY_STAMP, '') : basename(source))
      const wanted = stageFor(source, entry)
      // More than the model can hold would fail this turn and, as a part of the conversation, all that follow.
      const isTooMuch = wanted === stageText && inlined > 0 && inlined + entry.size > TEXT_CAP
      const stage = isTooMuch ? stageOther : wanted
      const { ref, block } = await stage({ source, name, size: entry.size, path: freePath(folder, name) })
      if (stage === stageText && block.type === 'text') inlined += block.text.length
      staged.refs.push(ref)
      staged.blocks.push(block)
      if (block.type !== 'image') continue
      staged.imagePaths.push(ref.path)
      staged.originals.push(`[вложение: ${name}, картинка, путь ${source}]`)
    } catch (error) {
      staged.warnings.push(`${basename(source)}: ${fileFailure(error)}`)
    }
  }
  return staged
}
