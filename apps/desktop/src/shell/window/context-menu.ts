import type { ContextMenuRequest, EditAction, MenuEntry } from '@marwinto/desktop-host';

type EditFlag = keyof ContextMenuRequest['editFlags'];

const SEPARATOR = null;

const EDIT_ENTRIES: readonly (readonly [label: string, action: EditAction, flag: EditFlag] | null)[] = [
  ['撤销', 'undo', 'canUndo'],
  ['重做', 'redo', 'canRedo'],
  SEPARATOR,
  ['剪切', 'cut', 'canCut'],
  ['复制', 'copy', 'canCopy'],
  ['粘贴', 'paste', 'canPaste'],
  SEPARATOR,
  ['全选', 'selectAll', 'canSelectAll'],
];

/** The entries that a right-click offers; none when there is nothing to edit or to copy. */
export function buildContextMenuTemplate(request?: Partial<ContextMenuRequest>): readonly MenuEntry[] {
  if (request?.isEditable) {
    const flags = request.editFlags ?? {};
    return EDIT_ENTRIES.map((entry) => {
      if (entry === SEPARATOR) return { type: 'separator' };
      const [label, action, flag] = entry;
      return { label, action, enabled: flags[flag] !== false };
    });
  }
  if (request?.selectionText?.trim()) return [{ label: '复制', action: 'copy', enabled: true }];
  return [];
}
