import { stackOf } from '#shared/base'

/** Tells the crash log of the main process. */
export function reportCrash(kind: string, error: unknown, details = ''): void {
  yelto.crashReport(`${kind}: ${stackOf(error)}${details}`)
}
