/*
 * Mounts the gallery in the page's root element, inside the provider that its confirmations need.
 */
import { createRoot } from 'react-dom/client';
import { ConfirmationProvider } from '../page/controls/index.ts';
import { Gallery } from './gallery.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <ConfirmationProvider>
    <Gallery />
  </ConfirmationProvider>,
);
