import { asText, optText } from './arguments.ts'
import type { HostingTool, HostingToolDeps } from './tool.ts'

const KEY = 'YELTO_ROUTER_API_KEY'

/** Puts a key of the model router into an app's variables. The agent never sees it. */
export const routerKeyTool =
  ({ routerKey, routerPage }: Pick<HostingToolDeps, 'routerKey' | 'routerPage'>): HostingTool =>
  async ({ args, service, agent, ask }) => {
    const app = asText(args, 'app', 64)
    const server = await service.pickServer(optText(args, 'server', 100))
    const names = await service.appEnv(server.id, app)
    if (names.includes(KEY) && args.rotate !== true) {
      return `У приложения ${app} ключ Yelto Router уже стоит (${KEY}). Новый отзовёт прежний; если это нужно - rotate:true.`
    }
    await ask({
      title: 'Ключ Yelto Router',
      message: `${agent} хочет выпустить ключ Yelto Router для приложения ${app} на сервере «${server.name}».`,
      detail:
        'Запросы приложения к моделям будут списываться с баланса Yelto Router. Ключ уйдёт в переменные приложения, агент его не увидит.',
      action: 'Выпустить',
    })
    const { baseUrl, keyId, env } = await routerKey(app)
    await service.appEnv(server.id, app, { set: env })
    return [
      `Ключ Yelto Router для «${app}» выдан (id ${keyId || '?'}) и записан в переменные приложения, приложение перезапущено.`,
      `base_url: ${baseUrl}`,
      `В коде: OpenAI-клиент с baseURL из YELTO_ROUTER_BASE_URL и apiKey из ${KEY}.${routerPage ? ` Баланс и ключи - ${routerPage}` : ''}`,
    ].join('\n')
  }
