import { randomUUID } from 'node:crypto'
import type { PageProtocol } from '#desktop'
import { writeTempFile } from '#main/base/platform'
import { withDeadline } from '#shared/base'
import type { Documents } from './documents.ts'
import { BrowserCommandError } from './types.ts'

/** A page that is drawn gives its picture at once, on a busy machine after seconds. */
const FRAME_MS = 10_000

/** A PNG of what the page shows. Fields that hold one of the secrets are drawn as dots. */
async function pictureOf(protocol: PageProtocol, documents: Documents, secrets: readonly string[]): Promise<Buffer> {
  async function conceal(texts: readonly string[]) {
    if (secrets.length === 0) return
    for await (const document of documents.all()) await document.call('fields', 'conceal', texts)
  }
  await conceal(secrets)
  try {
    const taken = protocol.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
    const answer = await withDeadline(taken, FRAME_MS, () => undefined).catch(() => undefined) // the page has gone
    return Buffer.from(answer?.data ?? '', 'base64')
  } finally {
    await conceal([]).catch(() => {}) // as above
  }
}

/** The owner's alone, in a folder of the system's temporary files. */
export async function savePicture(...page: Parameters<typeof pictureOf>): Promise<{ path: string; bytes: number }> {
  const picture = await pictureOf(...page)
  if (picture.length === 0)
    throw new BrowserCommandError(
      'screenshot_unavailable',
      'вкладка не дала кадра — повтори или обойдись browser_snapshot',
    )
  return { path: await writeTempFile('yelto-browser', `shot-${randomUUID()}.png`, picture), bytes: picture.length }
}
