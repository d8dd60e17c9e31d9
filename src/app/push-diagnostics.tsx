export { PushDiagnosticsScreen as default } from '@/components/diagnostics/push-diagnostics-screen';
