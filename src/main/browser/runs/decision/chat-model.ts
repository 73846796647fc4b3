import { networkReason } from '#main/base/http'
import { numberOnly, objectOrEmpty, parsedOrNothing, textOnly, textOrEmpty, wellFormedJson } from '#shared/base'

const ANSWER_TOKENS = 500
const ERROR_LENGTH = 300

export interface ModelAnswer {
  text: string
  inputTokens: number
  outputTokens: number
}

/** A model that answers a short question. */
export interface ChatModel {
  name: string
  ask(system: string, user: string, signal: AbortSignal): Promise<ModelAnswer>
}

export type Fetch = (url: string, init: RequestInit) => Promise<Response | null>

interface Place {
  /** Of the OpenAI chat-completions API, without its last part. */
  base: string
  model: string
  key: string
  fetch: Fetch
}

const countOf = (value: unknown): number => numberOnly(value) ?? 0

/** What an error answer says of itself, in whichever of the usual forms. */
function reasonOf(body: string): string {
  const answer = parsedOrNothing(body)
  if (answer === undefined) return body
  const { error, message } = objectOrEmpty(answer)
  return textOnly(objectOrEmpty(error).message) ?? textOnly(error) ?? textOrEmpty(message)
}

/** Any server that speaks the OpenAI chat-completions API: those on this computer do, and so do the services. */
export const chatModel = ({ base, model, key, fetch }: Place): ChatModel => ({
  name: model,
  async ask(system, user, signal) {
    const lost = (error: unknown) => {
      throw new Error(`Модель не отвечает: ${networkReason(error)}`)
    }
    const response = await fetch(`${base}/chat/completions`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) },
      body: wellFormedJson(
        JSON.stringify({
          model,
          temperature: 0,
          max_tokens: ANSWER_TOKENS,
          messages: [
            { role: 'system', content: system },
            { role: 'user', content: user },
          ],
        }),
      ),
      signal,
    }).catch(lost)
    if (!response) throw new Error('Подключение к модели сейчас недоступно: проверьте «Прокси и аккаунты»')
    const body = await response.text().catch(lost)
    const { choices, usage, error } = objectOrEmpty(parsedOrNothing(body))
    // Services also tell of a failure with the status of a success.
    if (!response.ok || (error && !choices)) {
      const status = response.ok ? '' : ` ${response.status}`
      throw new Error(`Модель ответила ошибкой${status}: ${reasonOf(body).trim().slice(0, ERROR_LENGTH)}`)
    }
    const { message } = objectOrEmpty(Array.isArray(choices) ? choices[0] : undefined)
    const { prompt_tokens, completion_tokens } = objectOrEmpty(usage)
    return {
      text: textOrEmpty(objectOrEmpty(message).content),
      inputTokens: countOf(prompt_tokens),
      outputTokens: countOf(completion_tokens),
    }
  },
})
