import { randomUUID } from 'node:crypto'
import type { PageProtocol } from '#desktop'
import { messageOf } from '#shared/base'
import { readableValue } from './page/value.in-page.ts'
import { BrowserCommandError } from './types.ts'

const ERROR_LENGTH = 1000

const failed = (message: string) => new BrowserCommandError('eval_failed', message.slice(0, ERROR_LENGTH))

/** Runs an agent's script among those of the page, and answers what it gives, short enough to be read. */
export async function evaluateInPage(protocol: PageProtocol, expression: string): Promise<unknown> {
  const objectGroup = randomUUID()
  const run = (source: string) =>
    protocol
      .send('Runtime.evaluate', {
        expression: source,
        awaitPromise: true,
        userGesture: true,
        replMode: true,
        objectGroup,
      })
      .catch((error) => {
        throw failed(`страница сменилась, пока скрипт работал: ${messageOf(error)}`)
      })
  const hasSyntaxError = ({ exceptionDetails }: Awaited<ReturnType<typeof run>>) =>
    exceptionDetails?.exception?.className === 'SyntaxError' && !exceptionDetails.stackTrace

  const source = expression.trim().replace(/;+$/, '')
  try {
    let answer = await run(source.startsWith('{') && source.endsWith('}') ? `(${source})` : source)
    // Nothing has run yet: it may be the body of a function, with `return`.
    if (hasSyntaxError(answer)) {
      const asBody = await run(`await (async () => {\n${expression}\n})()`)
      if (!hasSyntaxError(asBody)) answer = asBody
    }
    const { result, exceptionDetails } = answer
    if (exceptionDetails) throw failed(exceptionDetails.exception?.description ?? exceptionDetails.text)
    if (!result.objectId) return result.unserializableValue ?? result.value ?? null
    const read = { functionDeclaration: String(readableValue), objectId: result.objectId }
    const told = await protocol.send('Runtime.callFunctionOn', { ...read, awaitPromise: true, returnByValue: true })
    if (told.exceptionDetails) throw failed(told.exceptionDetails.exception?.description ?? told.exceptionDetails.text)
    return told.result.value ?? null
  } finally {
    protocol.send('Runtime.releaseObjectGroup', { objectGroup }).catch(() => {}) // the page has gone
  }
}
