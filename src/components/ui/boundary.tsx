import { Component, type ComponentProps, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { trace } from '@/diagnostics/app-log';
import { describeError } from '@/diagnostics/log-text';
import { C, S, T } from '@/theme/tokens';
import { AppText } from './app-text';

interface Props {
  /**
   * The data that the children draw. When it changes, a boundary that has failed draws its children
   * again.
   */
  value: unknown;
  /** Shown instead of children that failed to draw. */
  fallback?: ReactNode;
  children: ReactNode;
}

interface State {
  value: unknown;
  hasFailed: boolean;
}

/**
 * Encloses something that other people have sent: a message, a row of a list, a picture. If it
 * can't be drawn, only this piece is missing. Otherwise the whole page would fail, and again at
 * every start.
 */
export class Boundary extends Component<Props, State> {
  override state: State = { value: this.props.value, hasFailed: false };

  static getDerivedStateFromProps({ value }: Props, state: State): State | null {
    return value === state.value ? null : { value, hasFailed: false };
  }

  static getDerivedStateFromError = (): Partial<State> => ({ hasFailed: true });

  override componentDidCatch(error: unknown): void {
    trace('error', { kind: 'undrawn', ...describeError(error) });
  }

  override render(): ReactNode {
    const { children, fallback = <Undrawn /> } = this.props;
    return this.state.hasFailed ? fallback : children;
  }
}

interface CellProps<Item> extends ComponentProps<typeof View> {
  item: Item;
  cellKey: string;
  index: number;
}

/** As the `CellRendererComponent` of a list, keeps an error in one row from removing the others. */
export function BoundedCell<Item>({ item, cellKey, index, children, ...cell }: CellProps<Item>) {
  return (
    <View {...cell}>
      <Boundary value={item}>{children}</Boundary>
    </View>
  );
}

export const Undrawn = () => <AppText style={styles.undrawn}>无法显示此内容</AppText>;

const styles = StyleSheet.create({
  undrawn: { ...T.hint, color: C.textSecondary, padding: S.md, textAlign: 'center' },
});
