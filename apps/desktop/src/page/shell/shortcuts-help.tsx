import { Button, Dialog, Key, PanelBody, Place, Sheet } from '../controls/index.ts';
import { SHORTCUT_HELP_ITEMS } from './shortcuts.ts';

export const SHORTCUTS_HELP_TITLE = '快捷键';

export function ShortcutsHelp({ onClose }: { readonly onClose: () => void }) {
  return (
    <Dialog
      title={SHORTCUTS_HELP_TITLE}
      size="m"
      onClose={onClose}
      tools={
        <Button variant="ghost" size="sm" onClick={onClose}>
          关闭
        </Button>
      }
    >
      <Place label={SHORTCUTS_HELP_TITLE} surface="workspace">
        <PanelBody>
          <Sheet look="edge">
            <tbody>
              {SHORTCUT_HELP_ITEMS.map(({ keys, description }) => (
                <tr key={keys}>
                  <th scope="row">{description}</th>
                  <td>
                    {keys.split(' + ').map((key) => (
                      <Key key={key}>{key}</Key>
                    ))}
                  </td>
                </tr>
              ))}
            </tbody>
          </Sheet>
        </PanelBody>
      </Place>
    </Dialog>
  );
}
