/** The providers of an OpenCode model connection; those after the first three need a base address of their own. */
export const OPENCODE_PROVIDERS = ['openai', 'anthropic', 'google', 'compatible', 'ollama', 'lmstudio', 'vllm'] as const
export type OpenCodeProvider = (typeof OPENCODE_PROVIDERS)[number]

export const OPENCODE_PROTOCOLS = ['chat-completions', 'responses', 'anthropic'] as const
export type OpenCodeProtocol = (typeof OPENCODE_PROTOCOLS)[number]

/** Where the local model servers listen unless the user says otherwise. */
export const LOCAL_ENDPOINTS: Readonly<Partial<Record<OpenCodeProvider, string>>> = {
  ollama: 'http://127.0.0.1:11434/v1',
  lmstudio: 'http://127.0.0.1:1234/v1',
  vllm: 'http://127.0.0.1:8000/v1',
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']
export const isLoopbackEndpoint = (url: string): boolean => LOOPBACK_HOSTS.includes(new URL(url).hostname)

const MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9_.:/@-]{0,199}$/
export const isModelId = (value: unknown): value is string => typeof value === 'string' && MODEL_ID.test(value)

/** A base address in its normal form; fails with a text for the user when a key must not be sent there. */
export function normalizeEndpoint(value: string | undefined): string | undefined {
  const text = value?.trim()
  if (!text) return undefined
  if (!URL.canParse(text)) throw new Error('Некорректный базовый URL')
  const url = new URL(text)
  const plain = !url.username && !url.password && !url.search && !url.hash
  if (!plain || !['http:', 'https:'].includes(url.protocol)) {
    throw new Error('URL должен быть без пароля, параметров и фрагмента')
  }
  if (url.protocol === 'http:' && !isLoopbackEndpoint(text)) throw new Error('Для удалённого API требуется HTTPS')
  return url.href.replace(/\/+$/, '')
}
