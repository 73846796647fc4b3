// Pages meet an ordinary Chrome, and reach neither our own services nor the files around a local page.

import type { Identity, PartitionRules, WebScript } from '#desktop'
import { systemWayOut } from '#main/base/http'
import { SERVICE_PORTS } from '#main/base/platform'
import { chromeEnv } from './chrome-env.in-page.ts'

const FILE_PAGE_ASSETS = ['stylesheet', 'script', 'image', 'font', 'media']
const GREASE = ' (:-./);=?_'
const PLATFORMS: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' }

export const cleanChromeUA = (userAgent: string): string =>
  userAgent
    .replace(/\s*YeltoCode\/[^\s)]*/gi, '')
    .replace(/Chrome\/(\d+)\S*/, 'Chrome/$1.0.0.0')
    .replace(/\s+/g, ' ')
    .trim()

export function acceptLanguages(preferred: readonly string[]): string {
  const tags = preferred.map((tag) => tag.trim()).filter((tag) => /^[a-z]{2,3}(?:-[a-z\d]{1,8})*$/i.test(tag))
  const isFirst = (tag: string, place: number) =>
    tags.findIndex((other) => other.toLowerCase() === tag.toLowerCase()) === place
  return tags.filter(isFirst).join(',') || 'en-US'
}

export function uaBrands(version: string): Identity['brands'] {
  const major = Math.max(0, Number.parseInt(version, 10) || 0)
  const brand = `Not${GREASE[major % GREASE.length]}A${GREASE[(major + 1) % GREASE.length]}Brand`
  const brands = [
    { brand, version: ['8', '99', '24'][major % 3]! },
    { brand: 'Chromium', version: String(major) },
  ]
  return major % 2 === 0 ? brands : brands.reverse()
}

function preferredLanguages(): string[] {
  const listed = (process.env.LANGUAGE ?? '').split(':').map((name) => name.replace('_', '-'))
  const { locale } = Intl.DateTimeFormat().resolvedOptions()
  return [...listed, locale, locale.replace(/-.*/, '')]
}

function fileKey(url: string): string | undefined {
  try {
    const { protocol, host, pathname } = new URL(url)
    return protocol === 'file:' ? host + decodeURIComponent(pathname).replaceAll('\\', '/').toLowerCase() : undefined
  } catch {
    return undefined // no address of a file
  }
}

/** A local page loads only styles, scripts and media from its own folder, and nothing from the network. */
export function fileOriginBlocked(url: string, type: string, initiator: string): boolean {
  if (!/^file:/i.test(initiator) || type === 'mainFrame' || /^(?:data|blob|about):/i.test(url)) return false
  const [key, folder] = [fileKey(url), fileKey(initiator)?.replace(/[^/]*$/, '')]
  if (!key || !folder || !FILE_PAGE_ASSETS.includes(type) || !key.startsWith(folder)) return true
  return key.slice(folder.length).split('/').includes('..')
}

/** `ownPorts`: where the application's services really listen. */
export const harden = (ownPorts: () => readonly number[], scripts: readonly WebScript[]): PartitionRules => ({
  identity: ({ userAgent, version }) => ({
    userAgent: cleanChromeUA(userAgent),
    acceptLanguage: acceptLanguages(preferredLanguages()),
    brands: uaBrands(version),
    platform: PLATFORMS[process.platform] ?? 'Unknown',
  }),
  blockedPorts: () => [...SERVICE_PORTS, ...ownPorts()],
  wayOut: systemWayOut,
  allowsRequest: ({ url, type, initiator }) => !fileOriginBlocked(url, type, initiator),
  localPolicy: "default-src file: data: blob: 'unsafe-inline' 'unsafe-eval'",
  scripts: [{ source: `(${chromeEnv})()` }, ...scripts],
})
