import { Component, type ReactNode } from 'react';
import { EmptyState } from '../controls/index.ts';
import { LoginLayout } from './login-layout.tsx';

interface FaultNoticeProps {
  readonly children: ReactNode;
}

/** Stands where a fault of the program would leave an empty window. */
export class FaultNotice extends Component<FaultNoticeProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <LoginLayout>
        <EmptyState
          title="页面出了问题"
          description="已经保存的单据都在。请重新打开页面，再核对刚才填的内容。"
          action={{ label: '重新打开页面', onClick: () => this.setState({ hasFailed: false }) }}
        />
      </LoginLayout>
    );
  }
}
