import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { basename } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { fetchBySystemProxy } from '#main/base/http'
import { verifyPublisher } from '#main/window/shell'
import { messageOf } from '#shared/base'

const INSTALLER_NAME = /^YeltoCode-(\d+\.\d+\.\d+)-setup\.exe$/
const SIGNATURE_FETCH_MS = 15_000

/** What a release's signature covers: the version and the installer's bytes. */
function verifyUpdateSignature(
  publisherKey: string,
  version: string,
  sha512Base64: string,
  signatureBase64: string,
): boolean {
  try {
    const signature = Buffer.from(signatureBase64.trim(), 'base64')
    return verifyPublisher(publisherKey, Buffer.from(`${version}|${sha512Base64}`), signature)
  } catch {
    return false
  }
}

async function fetchReleaseText(url: string): Promise<string> {
  const response = await fetchBySystemProxy(url, { signal: AbortSignal.timeout(SIGNATURE_FETCH_MS) })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return response.text()
}

/** Nothing for an installer that may be installed, else the reason why not. */
export async function checkInstallerSignature(
  installerPath: string,
  feedBase: string,
  publisherKey: string,
  fetchText = fetchReleaseText,
): Promise<string | undefined> {
  const name = basename(installerPath)
  const version = name.match(INSTALLER_NAME)?.[1]
  if (!version) return 'Имя установщика не похоже на YeltoCode-X.Y.Z-setup.exe — подпись проверить нельзя'
  let signature: string
  try {
    signature = await fetchText(`${feedBase.replace(/\/+$/, '')}/${name}.sig`)
  } catch (error) {
    return `Подпись обновления недоступна: ${messageOf(error)}`
  }
  const hash = createHash('sha512')
  await pipeline(createReadStream(installerPath), hash)
  if (verifyUpdateSignature(publisherKey, version, hash.digest('base64'), signature)) return
  return 'Подпись обновления не совпала — установщик отвергнут'
}
