import type { Desktop } from './desktop.ts'
import { startDesktop } from './start.ts'
import type { DesktopOptions } from './types.ts'

export type OpenDesktop = (options: Pick<DesktopOptions, 'messages'>) => Promise<Desktop>

/**
 * Starts the program that draws the windows before it is known who answers their pages, and resolves as soon as it is on
 * its way. A failure is told to whoever opens the desktop.
 */
export async function launchDesktop(options: Omit<DesktopOptions, 'messages' | 'onLaunch'>): Promise<OpenDesktop> {
  let messages: DesktopOptions['messages'] | undefined
  let desktop: Promise<Desktop> | undefined
  await new Promise<void>((resolve) => {
    desktop = startDesktop({
      ...options,
      onLaunch: resolve,
      get messages() {
        if (!messages) throw new Error('A window was made before the desktop was opened')
        return messages
      },
    })
    desktop.catch(() => resolve())
  })
  return (rest) => {
    messages = rest.messages
    return desktop!
  }
}
