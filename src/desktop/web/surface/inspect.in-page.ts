/** As much of the developer tools' own modules as is used here. */
interface ToolsModules {
  FrameManager: { FrameManager: { instance(): { getOrWaitForFrame(id: string): Promise<ToolsFrame> } } }
  DOMModel: { DeferredDOMNode: new (target: unknown, backendNodeId: number) => unknown }
  Revealer: { reveal(what: unknown): Promise<void> }
}

interface ToolsFrame {
  resourceTreeModel(): { target(): unknown }
}

/**
 * Runs in the page of the developer tools: it must not refer to anything outside itself. The protocol has no command
 * for this. `load` is the page's `import`.
 */
export async function revealNode(load: (path: string) => Promise<ToolsModules>, frameId: string, nodeId: number) {
  const [{ FrameManager, DOMModel }, { Revealer }] = await Promise.all([
    load('./core/sdk/sdk.js'),
    load('./core/common/common.js'),
  ])
  const frame = await FrameManager.FrameManager.instance().getOrWaitForFrame(frameId)
  await Revealer.reveal(new DOMModel.DeferredDOMNode(frame.resourceTreeModel().target(), nodeId))
}
