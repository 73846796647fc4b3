import { readFileSync } from 'node:fs'

/** Megabytes that the process has for itself or, as `VmRSS`, with the files that it maps. */
export function memoryOf(pid: number, field: 'RssAnon' | 'VmRSS' = 'RssAnon'): number {
  const [, kilobytes] =
    new RegExp(`^${field}:\\s+(\\d+) kB`, 'm').exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? []
  return Number(kilobytes) / 1024
}
