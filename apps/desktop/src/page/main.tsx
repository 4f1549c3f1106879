import { createRoot } from 'react-dom/client';
import { AccountScreen } from './shell/account-screen.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(<AccountScreen />);
