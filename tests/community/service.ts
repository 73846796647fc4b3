import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'
import type { CommunityChat, CommunityMessage, RoomItem, RoomSuggestion } from '#shared/online/community'
import { freePort } from '../free-port.ts'
import { Matches, Refusal } from './matches.ts'

const LOBBY = '00000000-0000-4000-8000-000000000001'
const PAGE = 50

// biome-ignore lint/suspicious/noExplicitAny: frames are whatever a client sends
type Frame = { t: string; [field: string]: any }

interface Chat extends Omit<CommunityChat, 'readSeq' | 'peer' | 'role'> {
  members_: Set<number>
  owner: number
  isPublic: boolean
  read: Map<number, number>
  messages: CommunityMessage[]
}

const FIRST_USERS = ['anna', 'boris', 'vera', 'gleb'].map((nick, i) => ({
  id: i + 1,
  nick,
  name: nick,
  avatar: ['🦊', '🐻', '🦉', '🐺'][i]!,
  about: '',
}))

export async function startCommunityService() {
  const users = new Map(FIRST_USERS.map((user) => [user.id, user]))
  const chats = new Map<string, Chat>()
  const items = new Map<string, RoomItem>()
  const suggestions = new Map<string, RoomSuggestion>()
  const files = new Map<string, { name: string; mime: string; data: Buffer }>()
  const sockets = new Map<WebSocket, number>()
  const refusals = new Map<string, string[]>()
  const log: string[] = []
  const frames: { user: number; frame: Frame }[] = []

  const say = (socket: WebSocket, frame: object) => socket.send(JSON.stringify(frame))
  function push(to: Iterable<number>, frame: object | ((user: number) => object)) {
    const wanted = new Set(to)
    for (const [socket, user] of sockets) {
      if (wanted.has(user)) say(socket, typeof frame === 'function' ? frame(user) : frame)
    }
  }
  const everybody = () => sockets.values()
  const matches = new Matches((players, matchFor, more) =>
    push(players, (user) => ({ t: 'match', match: matchFor(user), ...more })),
  )

  function makeChat(chat: Partial<Chat> & Pick<Chat, 'kind' | 'title' | 'owner'>, members: number[]): Chat {
    const made: Chat = {
      id: randomUUID(),
      seq: 0,
      isPublic: true,
      read: new Map(),
      messages: [],
      ...chat,
      members_: new Set(members),
    }
    chats.set(made.id, made)
    return made
  }
  makeChat({ id: LOBBY, kind: 'public', title: 'Йелткодеры', owner: 0 }, [...users.keys()])

  const seenBy = (chat: Chat, user: number) => {
    const { members_, read, messages, owner, isPublic: _, ...shown } = chat
    const last = messages.at(-1)
    return {
      ...shown,
      seq: messages.length,
      readSeq: read.get(user) ?? 0,
      members: members_.size,
      peer: chat.kind === 'dm' ? [...members_].find((member) => member !== user) : undefined,
      role: owner === user ? 'owner' : 'member',
      last: last && { seq: last.seq, author: last.author, text: last.text, at: last.at },
    }
  }
  const tellChat = (chat: Chat) => push(chat.members_, (user) => ({ t: 'chat', chat: seenBy(chat, user) }))

  function chatOf(id: unknown, user: number): Chat {
    const chat = chats.get(String(id))
    if (!chat?.members_.has(user)) throw new Refusal('not_found', 'Чат не найден')
    return chat
  }
  function messageOf({ chat: id, seq }: Frame, user: number): [Chat, CommunityMessage] {
    const chat = chatOf(id, user)
    const message = chat.messages[Number(seq) - 1]
    if (!message) throw new Refusal('not_found', 'Сообщение не найдено')
    return [chat, message]
  }
  const tellUpdate = (chat: Chat, msg: CommunityMessage) => push(chat.members_, { t: 'msg.update', msg })

  const requests: Record<string, (frame: Frame, user: number) => unknown> = {
    history({ chat, before = Number.POSITIVE_INFINITY, limit = PAGE }, user) {
      const older = chatOf(chat, user).messages.filter(({ seq }) => seq < before)
      return older.slice(-limit)
    },
    sync({ cursors }, user) {
      for (const [id, seen] of Object.entries(cursors ?? {})) {
        const chat = chats.get(id)
        if (!chat?.members_.has(user)) continue
        for (const msg of chat.messages.filter(({ seq }) => seq > Number(seen))) push([user], { t: 'msg', msg })
      }
    },
    send({ chat: id, id: message, text = '', replyTo, card, attach }, user) {
      const chat = chatOf(id, user)
      // Sent again after a lost answer.
      if (chat.messages.some((known) => known.id === message)) return undefined
      const msg: CommunityMessage = {
        chat: chat.id,
        id: message,
        seq: chat.messages.length + 1,
        author: user,
        text,
        at: Date.now(),
        replyTo,
        card,
        attach: (attach ?? []).flatMap((file: string) => {
          const known = files.get(file)
          return known ? [{ id: file, name: known.name, mime: known.mime, size: known.data.length }] : []
        }),
      }
      chat.messages.push(msg)
      chat.read.set(user, msg.seq)
      push(chat.members_, { t: 'msg', msg })
    },
    edit(frame, user) {
      const [chat, message] = messageOf(frame, user)
      if (message.author !== user) throw new Refusal('forbidden', 'Это не ваше сообщение')
      tellUpdate(chat, Object.assign(message, { text: frame.text, editedAt: Date.now() }))
    },
    delete(frame, user) {
      const [chat, message] = messageOf(frame, user)
      if (message.author !== user) throw new Refusal('forbidden', 'Это не ваше сообщение')
      tellUpdate(chat, Object.assign(message, { text: '', deleted: true }))
    },
    react(frame, user) {
      const [chat, message] = messageOf(frame, user)
      const others = (message.reactions?.[frame.emoji] ?? []).filter((who) => who !== user)
      message.reactions = { ...message.reactions, [frame.emoji]: frame.on ? [...others, user] : others }
      tellUpdate(chat, message)
    },
    read({ chat: id, seq }, user) {
      chatOf(id, user).read.set(user, seq)
      push([user], { t: 'read', chat: id, user, seq })
    },
    typing({ chat }, user) {
      push(
        [...chatOf(chat, user).members_].filter((member) => member !== user),
        { t: 'typing', chat, user },
      )
    },
    'chat.create'({ kind, title, about, isPublic, emoji }, user) {
      const chat = makeChat({ kind, title, about, emoji, owner: user, isPublic: isPublic !== false }, [user])
      return seenBy(chat, user)
    },
    'chat.join'({ chat: id }, user) {
      const chat = chats.get(id)
      if (!chat?.isPublic) throw new Refusal('not_found', 'Чат не найден')
      chat.members_.add(user)
      tellChat(chat)
      return seenBy(chat, user)
    },
    'chat.leave'({ chat: id }, user) {
      chatOf(id, user).members_.delete(user)
      push([user], { t: 'chat.gone', chat: id })
    },
    'chat.directory': ({ q = '' }) =>
      [...chats.values()]
        .filter(({ kind, isPublic, title }) => isPublic && kind !== 'dm' && kind !== 'public' && title.includes(q))
        .map(({ id, kind, title, about, emoji, members_ }) => ({
          id,
          kind,
          title,
          about,
          emoji,
          members: members_.size,
        })),
    'dm.open'({ user: peer }, user) {
      const known = [...chats.values()].find(
        ({ kind, members_ }) => kind === 'dm' && members_.has(user) && members_.has(peer),
      )
      const chat = known ?? makeChat({ kind: 'dm', title: '', owner: user, isPublic: false }, [user, peer])
      if (!known) tellChat(chat)
      return seenBy(chat, user)
    },
    'profile.set'({ nick, avatar, name, about }, user) {
      const taken = [...users.values()].some((other) => other.id !== user && other.nick === nick)
      if (taken) throw new Refusal('taken', 'Этот ник уже занят')
      const given = Object.entries({ nick, avatar, name, about }).filter(([, value]) => value !== undefined)
      const profile = { ...users.get(user)!, ...Object.fromEntries(given) }
      users.set(user, profile)
      push(everybody(), { t: 'profile', profile })
    },
    'profile.get': ({ users: wanted }) => wanted.flatMap((id: number) => users.get(id) ?? []),
    online: () => [...new Set(everybody())].map((user) => ({ profile: users.get(user), status: 'online', work: null })),
    report: () => undefined,
    'match.create': ({ game, opponent, tc }, user) => matches.create(user, game, tc ?? null, opponent),
    'match.quick': ({ game, tc }, user) => matches.quick(user, game, tc ?? null),
    'match.join': ({ match }, user) => matches.join(user, match),
    'match.move': ({ match, move, say: remark }, user) => matches.move(user, match, move, remark),
    'match.resign': ({ match }, user) => matches.resign(user, match),
    'match.offer': ({ match, kind }, user) => matches.offer(user, match, kind),
    'match.answer': ({ match, kind, accept }, user) => matches.answer(user, match, kind, accept),
    'match.abort': ({ match }, user) => matches.abort(user, match),
    'match.flag': ({ match }, user) => matches.flag(user, match),
    'match.list': (_, user) => matches.list(user, false),
    'match.history': (_, user) => matches.list(user, true),
    'rating.get': (_, user) => matches.ratings(user),
    arena: ({ game, key }) => matches.arena(game, key),
    'room.put'({ room, item }, user) {
      const chat = chatOf(room, user)
      const known = items.get(item.id)
      if (known && known.owner !== user) throw new Refusal('forbidden', 'Это не ваша панель')
      const put = { ...item, room, owner: user }
      items.set(item.id, put)
      push(chat.members_, { t: 'room.item', item: put })
    },
    'room.remove'({ room, item }, user) {
      const chat = chatOf(room, user)
      items.delete(item)
      push(chat.members_, { t: 'room.item.gone', room, item })
    },
    'room.items': ({ room }, user) => chatOf(room, user) && [...items.values()].filter((item) => item.room === room),
    'room.frame'({ room, frame }, user) {
      const item = items.get(frame.item)
      if (!item?.live || item.owner !== user) throw new Refusal('forbidden', 'Экран не показан')
      push(
        [...chatOf(room, user).members_].filter((member) => member !== user),
        { t: 'room.frame', frame, owner: user },
      )
    },
    'room.suggest'({ room, item, text }, user) {
      const owner = items.get(item)?.owner
      if (!owner) throw new Refusal('not_found', 'Панели уже нет')
      const suggestion: RoomSuggestion = { id: randomUUID(), room, item, from: user, text, status: 'pending' }
      suggestions.set(suggestion.id, suggestion)
      push([owner, user], { t: 'room.suggestion', suggestion })
    },
    'room.answer'({ suggestion: id, accept }, user) {
      const suggestion = suggestions.get(id)
      if (!suggestion || items.get(suggestion.item)?.owner !== user) throw new Refusal('forbidden', 'Не ваша панель')
      suggestion.status = accept ? 'accepted' : 'declined'
      push([user, suggestion.from], { t: 'room.suggestion', suggestion })
    },
  }

  function answer(socket: WebSocket, user: number, frame: Frame) {
    const { rid } = frame
    const code = refusals.get(frame.t)?.shift()
    try {
      if (code) throw new Refusal(code, `Отказ: ${code}`)
      const handle = requests[frame.t]
      if (!handle) throw new Refusal('unknown', 'Неизвестный запрос')
      const data = handle(frame, user)
      say(socket, { t: 'ok', rid, data })
    } catch (error) {
      say(socket, { t: 'err', rid, code: (error as Refusal).code ?? 'internal', message: (error as Error).message })
    }
  }

  function receive(socket: WebSocket, text: string) {
    log.push(text)
    const frame = JSON.parse(text) as Frame
    const user = sockets.get(socket)
    if (user !== undefined) {
      frames.push({ user, frame })
      answer(socket, user, frame)
      return
    }
    const known = Number(String(frame.token).replace('pass-', ''))
    if (frame.t !== 'auth' || !users.has(known)) {
      say(socket, { t: 'err', rid: frame.rid, code: 'auth', message: 'Пропуск не подходит' })
      return
    }
    const isNew = ![...everybody()].includes(known)
    sockets.set(socket, known)
    say(socket, { t: 'ok', rid: frame.rid })
    const mine = [...chats.values()].filter(({ members_ }) => members_.has(known))
    say(socket, {
      t: 'welcome',
      me: users.get(known),
      chats: mine.map((chat) => seenBy(chat, known)),
      caps: ['games.v2'],
    })
    if (isNew) push(everybody(), { t: 'presence', user: known, status: 'online' })
  }

  async function http(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://service')
    const json = (status: number, body: object) => {
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    }
    if (pathname === '/token') return json(200, { token: `pass-${searchParams.get('sub')}`, url: socketUrl() })
    if (pathname === '/v1/upload' && request.method === 'PUT') {
      if (!request.headers.authorization?.startsWith('Bearer pass-')) return json(401, { error: 'Пропуск устарел' })
      const data = await buffer(request)
      const id = randomUUID()
      const mime = request.headers['content-type'] ?? ''
      files.set(id, { name: searchParams.get('name') ?? '', mime, data })
      return json(200, { id, name: searchParams.get('name'), mime, size: data.length })
    }
    const file = files.get(pathname.replace('/v1/files/', ''))
    if (!file) return json(404, { error: 'Нет такого файла' })
    response.writeHead(200, { 'content-type': file.mime }).end(file.data)
  }

  // A port that no one else is given while the service is closed for a while.
  const port = await freePort()
  let server = createServer()
  let listener: WebSocketServer
  const socketUrl = () => `ws://127.0.0.1:${port}/ws`

  async function open() {
    server = createServer((request, response) => void http(request, response))
    listener = new WebSocketServer({ server, path: '/ws' }).on('connection', (socket) => {
      socket.on('message', (data) => receive(socket, String(data)))
      socket.on('error', () => {})
      socket.on('close', () => {
        const user = sockets.get(socket)
        sockets.delete(socket)
        if (user !== undefined && ![...everybody()].includes(user)) {
          push(everybody(), { t: 'presence', user, status: 'offline' })
        }
      })
    })
    await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  }

  function drop(code?: number) {
    for (const socket of sockets.keys()) {
      if (code) socket.close(code)
      else socket.terminate()
    }
  }

  async function close() {
    // Also those that have not signed in yet: they would hold the server open, and be served.
    for (const socket of listener.clients) socket.terminate()
    server.closeAllConnections()
    await new Promise((resolve) => server.close(resolve))
  }

  await open()
  return {
    log,
    frames,
    chats,
    matches,
    push,
    drop,
    close,
    reopen: open,
    refuse: (type: string, code: string) => refusals.set(type, [...(refusals.get(type) ?? []), code]),
    /** What a user without an application of his own does. */
    act: (user: number, frame: Frame) => requests[frame.t]!(frame, user),
    /** Puts many messages into a chat at once. */
    fill(chat: string, count: number, text: (seq: number) => string) {
      const { messages } = chats.get(chat)!
      for (let seq = messages.length + 1; count > 0; seq++, count--) {
        messages.push({ chat, id: randomUUID(), seq, author: (seq % 4) + 1, text: text(seq), at: Date.now() })
      }
    },
    environment: (user: number) => ({
      YELTO_RT_DEV_TOKEN_URL: `http://127.0.0.1:${port}/token`,
      YELTO_RT_DEV_USER: String(user),
      YELTO_RT_URL: socketUrl(),
    }),
    passOf: (user: number) => ({
      token: `pass-${user}`,
      url: socketUrl(),
      http: `http://127.0.0.1:${port}`,
      expiresIn: 600,
    }),
  }
}

export type CommunityTestService = Awaited<ReturnType<typeof startCommunityService>>
