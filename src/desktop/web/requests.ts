import { isUtf8 } from 'node:buffer'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../protocol/devtools.ts'
import type { PartitionRules, ViewHandlers } from '../web-types.ts'
import { WEB_ADDRESS } from './navigation.ts'

/** Every paused request passes the main process, so ordinary pages have only these paused. */
const ANSWERS = { resourceType: 'Document', requestStage: 'Response' } as const
const USUAL: Protocol.Fetch.RequestPattern[] = [{ resourceType: 'Document' }, { urlPattern: 'file:*' }, ANSWERS]
const ALL = [{ urlPattern: '*' }, ANSWERS]

export interface RequestDeps {
  handlers: Pick<ViewHandlers, 'login'>
  mainFrameId(): string
  /** The address of the main frame's document. */
  url(): string
  /** Aborted when the main frame leaves its document, or the view ends. */
  leaving(): AbortSignal
  /** A server redirected a frame to an address of another application. */
  onExternal(url: string): void
  /** Resolves once what pages may reach is up to date with the partition's rules. */
  applyRules(url: string, isPage: boolean): Promise<void>
  /** Lets a frame with a page of another site go back to the local page around it. Answers what ends the permission. */
  letReturn(url: string, frameId: string): Promise<(() => void) | undefined>
  /** The form that the load of this address is to post, asked once. */
  takeForm(url: string): string | undefined
}

const isLocal = (url: string) => /^file:/i.test(url)

/** The engine reads a header as Latin-1; servers write Russian ones in UTF-8. */
function readable(header: string): string {
  const bytes = Buffer.from(header, 'latin1')
  return bytes.toString('latin1') === header && isUtf8(bytes) ? bytes.toString() : header
}

const posted = (
  { headers }: Protocol.Network.Request,
  form: string,
): Partial<Protocol.Fetch.ContinueRequestRequest> => ({
  method: 'POST',
  postData: Buffer.from(form).toString('base64'),
  headers: Object.entries({ ...headers, 'Content-Type': 'application/x-www-form-urlencoded' }).map(([name, value]) => ({
    name,
    value,
  })),
})

/** Holds the requests of one target against the partition's rules, and passes on questions for a login. */
export function guardRequests(
  session: Session,
  deps: RequestDeps,
  rules: Pick<PartitionRules, 'allowsRequest' | 'localPolicy'>,
): Promise<unknown> {
  let pausesAll = false
  /** Functions that end a running return, by the frame. */
  const returns = new Map<string, () => void>()
  function endReturn(frameId: string) {
    returns.get(frameId)?.()
    returns.delete(frameId)
  }
  const enable = () => session.send('Fetch.enable', { patterns: pausesAll ? ALL : USUAL, handleAuthRequests: true })
  /** The request or its page may be gone before the answer. */
  const ignore = () => {}

  /** An aborted load leaves the page as it is; a refused redirect would replace it by an error page. */
  function passAnswer(paused: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, request, responseStatusCode = 0, responseHeaders = [] } = paused
    const { localPolicy } = rules
    if (localPolicy && isLocal(request.url) && responseStatusCode === 200) {
      const headers = [...responseHeaders, { name: 'content-security-policy', value: localPolicy }]
      return session.send('Fetch.continueResponse', { requestId, responseCode: 200, responseHeaders: headers })
    }
    const target = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value ?? ''
    const external = Math.floor(responseStatusCode / 100) === 3 && URL.canParse(target) && !WEB_ADDRESS.test(target)
    if (!external) return session.send('Fetch.continueRequest', { requestId })
    deps.onExternal(target)
    return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  session.on('Fetch.requestPaused', async (paused) => {
    const {
      requestId,
      request: { url },
      resourceType,
      frameId,
    } = paused
    endReturn(frameId)
    if (paused.responseStatusCode || paused.responseErrorReason) return void passAnswer(paused).catch(ignore)
    const frameType = frameId === deps.mainFrameId() ? 'mainFrame' : 'subFrame'
    const type = resourceType === 'Document' ? frameType : resourceType.toLowerCase()
    if (!rules.allowsRequest({ url, type, initiator: deps.url() })) {
      return void session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }).catch(ignore)
    }
    // A local page stays watched until another has really taken its place.
    if (type === 'mainFrame' && pausesAll !== (isLocal(url) || isLocal(deps.url()))) {
      pausesAll = !pausesAll
      enable().catch(ignore)
    }
    const form = type === 'mainFrame' ? deps.takeForm(url) : undefined
    if (resourceType === 'Document') await deps.applyRules(url, type === 'mainFrame').catch(ignore) // the extension did not load
    if (type === 'subFrame') {
      const end = await deps.letReturn(url, frameId).catch(ignore)
      if (end) {
        returns.set(frameId, end)
        deps.leaving().addEventListener('abort', () => endReturn(frameId), { once: true })
      }
    }
    session.send('Fetch.continueRequest', { requestId, ...(form && posted(paused.request, form)) }).catch(ignore)
  })

  session.on('Fetch.authRequired', async ({ requestId, request, authChallenge: { origin, realm, source } }) => {
    const host = URL.canParse(origin) ? new URL(origin).hostname : origin
    const challenge = { url: request.url, host, realm: readable(realm), isProxy: source === 'Proxy' }
    const login = await deps.handlers.login(challenge, deps.leaving()).catch(ignore)
    const authChallengeResponse = login
      ? ({ response: 'ProvideCredentials', ...login } as const)
      : ({ response: 'CancelAuth' } as const)
    session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(ignore)
  })
  return enable()
}
