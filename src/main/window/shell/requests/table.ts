import { type Handlers, withForms } from '#bridge'
import type { AppPage, PageMessages } from '#desktop'
import type { PtyDataEvent } from '#shared/programs/terminals'
import { forPage } from './failure.ts'

/** Takes the arguments as the page sent them. */
type Handler = (args: unknown[], page: AppPage) => unknown

/** The application's answers to its pages: the window layer gets it first, the subsystems add what they serve. */
export interface RequestTable extends PageMessages {
  serve(handlers: Handlers<AppPage>): void
}

export function createRequestTable(): RequestTable {
  const handlers = new Map<string, Handler>()

  const handlerOf = (channel: string): Handler => {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`Приложение не обслуживает запрос «${channel}». Перезагрузите окно.`)
    return handler
  }

  return {
    serve(added) {
      for (const [channel, handler] of Object.entries(added)) {
        if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`)
        handlers.set(channel, withForms(channel, handler))
      }
    },
    async request(page, channel, args) {
      try {
        return await handlerOf(channel)(args, page)
      } catch (error) {
        throw forPage(error)
      }
    },
    async message(page, channel, args) {
      try {
        await handlerOf(channel)(args, page)
      } catch (error) {
        // A message has no answer that could carry the error.
        console.error(`[${channel}]`, error)
      }
    },
    ask: (page, channel, args) => handlerOf(channel)(args, page),
    // Each pane's output is a stream of its own, so that a key's echo can overtake another pane's output or pictures.
    streamOf(channel, [event]) {
      if (channel === 'pty:data') return (event as PtyDataEvent).paneId
      if (channel === 'phone:frame') return channel
    },
  }
}
