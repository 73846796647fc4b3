import { type XDisplay, XRequest } from '../protocol/x11.ts'

/** In the answer to QueryPointer. */
const ROOT_PLACE_AT = 16

export async function pointerOf(x: XDisplay, scale: number): Promise<{ x: number; y: number }> {
  const reply = await x.ask(XRequest.queryPointer, [x.root])
  return { x: reply.readInt16LE(ROOT_PLACE_AT) / scale, y: reply.readInt16LE(ROOT_PLACE_AT + 2) / scale }
}
